/*
 * Reads values of unknown type from stored records without throwing on a wrong type.
 */
import { recordOf } from "../../../../../shared/values.ts";

export const textOrUndefined = (value: unknown): string | undefined =>
  typeof value === "string" ? value : undefined;

/**
 * NaN, Infinity and a numeric text such as "7" all give 0, so sums and comparisons stay finite.
 */
export const numberOf = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) ? value : 0;

/** These fields of a record. What is no number counts as 0. */
export function numbersOf<Name extends string>(
  value: unknown,
  names: readonly Name[],
): Readonly<Record<Name, number>> {
  const record = recordOf(value);
  return Object.fromEntries(names.map((name) => [name, numberOf(record[name])])) as Record<Name, number>;
}

/** Without the fields that have no value. */
export function onlyPresent<Fields extends object>(
  fields: Fields,
): { [Name in keyof Fields]?: NonNullable<Fields[Name]> } {
  // Only undefined and null are dropped; 0, false and an empty text stay. So { rank: 0, title:
  // undefined } becomes { rank: 0 }.
  const present = Object.entries(fields).filter(([, value]) => value !== undefined && value !== null);
  return Object.fromEntries(present) as { [Name in keyof Fields]?: NonNullable<Fields[Name]> };
}
