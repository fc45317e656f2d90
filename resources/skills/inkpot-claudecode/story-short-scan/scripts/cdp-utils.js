module.exports = require('../../story-long-scan/scripts/cdp-utils')
