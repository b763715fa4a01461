// For what Knip doesn't look at: the members of classes.
import { globSync, readFileSync } from "node:fs";
import { parse } from "node:path";
import { parseSync, Visitor } from "oxc-parser";

export const KEPT_MEMBERS = "scripts/uncalled-members.txt";

/**
 * What in `KEPT_MEMBERS` has to change. A member counts as called when its name stands anywhere else in the application,
 * in the code or in a text. Other declarations don't count, nor does what only uncalled members name.
 */
export function checkUncalledMembers(isHere) {
  const members = readMembers();
  const [, ...kept] = readFileSync(KEPT_MEMBERS, "utf8").split(/\r?\n/).filter(Boolean);
  // The linter sees to private ones.
  const found = members.filter(({ name, isCalled }) => !isCalled && !name.startsWith("#"));
  const uncalled = new Map(found.map(({ id, file }) => [id, file]));
  const fileOf = (id) => members.find(({ owner }) => id.startsWith(`${owner}.`))?.file ?? KEPT_MEMBERS;
  return {
    missing: [...uncalled].filter(([id, file]) => !kept.includes(id) && isHere(file)),
    outdated: kept.filter((id) => !uncalled.has(id) && isHere(fileOf(id))).map((id) => [id, fileOf(id)]),
  };
}

function readMembers() {
  const paths = globSync("{src,shared}/**/*.{ts,tsx}", { exclude: ["**/*.test.*", "**/testing/**"] });
  const files = paths.map((path) => readCode(path.replaceAll("\\", "/")));
  const members = files.flatMap((file) => file.members);
  const declarations = Map.groupBy(members, ({ name }) => name);
  const called = new Set(files.flatMap(({ names }) => names));
  // The set grows meanwhile, and what is added has its turn as well.
  for (const name of called) {
    for (const { names } of declarations.get(name) ?? []) for (const each of names) called.add(each);
  }
  return members.map((member) => ({ ...member, isCalled: called.has(member.name) }));
}

/** The members of a file's classes, each with the names that stand in it, and the names in all other code. */
function readCode(file) {
  let code = readFileSync(file, "utf8");
  const parsed = parseSync(file, code);
  const members = [];
  const collect = (declaration) => {
    const owner = declaration.id?.name ?? parse(file).name;
    for (const member of declaration.body.body.filter((each) => isCalledByUs(each, declaration))) {
      const { start, end } = member.key;
      const name = code.slice(start, end);
      // The value of a field is made in any case.
      const isMethod = member.type.endsWith("MethodDefinition");
      members.push({ id: `${owner}.${name}`, owner, name, file, start, end: isMethod ? member.end : end });
    }
  };
  // The tree is worth its time only then.
  if (/\bclass\b/.test(code)) {
    new Visitor({ ClassDeclaration: collect, ClassExpression: collect }).visit(parsed.program);
  }
  // From the end, so that what lies within another part is cut out of it first.
  for (const part of [...members, ...parsed.comments].sort((a, b) => b.start - a.start)) {
    part.names = namesIn(code.slice(part.start, part.end));
    code = code.slice(0, part.start) + " ".repeat(part.end - part.start) + code.slice(part.end);
  }
  return { members, names: namesIn(code) };
}

function namesIn(code) {
  return code.match(/#?[\w$]+/g) ?? [];
}

/** Base classes call what overrides theirs, and React what is static in a component. */
function isCalledByUs({ key, computed, kind, override, static: isStatic }, { superClass }) {
  const isForReact = isStatic && /^(Pure)?Component$/.test((superClass?.property ?? superClass)?.name);
  return key && !computed && kind !== "constructor" && !override && !isForReact;
}
