import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";

const PATTERNS: readonly RegExp[] = IMPORTABLE_DATASOURCES.flatMap(({ importer: { guide } }) =>
  guide.mainFile ? [new RegExp(guide.mainFile.pattern, "i")] : [],
);
const ENDINGS: readonly string[] = IMPORTABLE_DATASOURCES.flatMap(({ importer: { supportedTypes } }) =>
  supportedTypes.filter((type) => type.includes(".")).map((type) => `.${type.toLowerCase()}`),
);

/** Whether an importer's description claims the name of a file: as its main file, or by an ending such as "habits.json". */
export const isOwnName = (name: string): boolean =>
  PATTERNS.some((pattern) => pattern.test(name)) ||
  ENDINGS.some((ending) => name.toLowerCase().endsWith(ending));
