/** What a graph's database tells of a page, a block, a user or a setting: values by attributes such as ":block/uid". */
export type RoamEntity = Readonly<Record<string, unknown>>;

/** By their numbers, in ascending order. */
export type RoamEntities = Pick<ReadonlyMap<number, RoamEntity>, "get" | typeof Symbol.iterator>;

export interface RoamDatabase {
  readonly entities: RoamEntities;
}

export type RoamVariant = "page" | "page-daily-note" | "block" | "block-empty";

/** An attribute's value, if it is a text that says something. */
export function textOf(entity: RoamEntity | undefined, attribute: string): string | undefined {
  const value = entity?.[attribute];
  return typeof value === "string" && value ? value : undefined;
}

/** An attribute may name one entity or several. */
export const listOf = (value: unknown): readonly unknown[] =>
  value == null ? [] : Array.isArray(value) ? value : [value];

export const findEntity = ({ entities }: RoamDatabase, id: unknown): RoamEntity | undefined =>
  id == null ? undefined : entities.get(Number(id));
