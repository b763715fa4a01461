import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { isOfType } from "./is-of-type.ts";

const PATTERNS: readonly RegExp[] = IMPORTABLE_DATASOURCES.flatMap(({ importer: { guide } }) =>
  guide.mainFile ? [new RegExp(guide.mainFile.pattern, "i")] : [],
);
const OWN_TYPES: readonly string[] = IMPORTABLE_DATASOURCES.flatMap(({ importer: { supportedTypes } }) =>
  supportedTypes.filter((type) => type.includes(".")),
);

/** Whether an importer's description claims the name of a file: as its main file, or by a type such as "habits.json". */
export const isOwnName = (name: string): boolean =>
  PATTERNS.some((pattern) => pattern.test(name)) || isOfType(name, OWN_TYPES);
