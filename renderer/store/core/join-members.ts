type Joined<Modules, All = unknown> = Modules extends readonly [infer First, ...infer Rest]
  ? Joined<Rest, All & First>
  : { [Name in keyof All]: All[Name] }

type GivenTwice<Modules, Seen = never, Twice = never> = Modules extends readonly [infer First, ...infer Rest]
  ? GivenTwice<Rest, Seen | keyof First, Twice | (keyof First & Seen)>
  : Twice

type Distinct<Modules> = [GivenTwice<Modules>] extends [never] ? unknown : { givenTwice: GivenTwice<Modules> }

/** Like a spread, but a member that two modules give does not compile, where a spread would keep the later one. */
export function joinMembers<Modules extends object[]>(modules: [...Modules] & Distinct<Modules>): Joined<Modules> {
  return Object.assign({}, ...modules)
}
