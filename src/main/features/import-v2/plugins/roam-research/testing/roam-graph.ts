import { pack } from "msgpackr";

/** Entity, attribute and value. */
export type GraphFact = readonly [entityId: number, attribute: string, value: unknown];

const TRANSACTION = 536870912;

/** A graph as Roam writes it in EDN. */
export function toEdnBackup(facts: readonly GraphFact[]): string {
  const datoms = facts.map(([id, attribute, value]) => `[${id} ${attribute} ${toEdn(value)} ${TRANSACTION}]`);
  return `#datascript/DB {:schema {:block/refs {:db/cardinality :db.cardinality/many}}, :datoms [${datoms.join(" ")}]}`;
}

const toEdn = (value: unknown): string => (Array.isArray(value) ? `#{[${value}]}` : JSON.stringify(value));

/** The same graph in MessagePack. */
export function toMsgpackBackup(facts: readonly GraphFact[]): Buffer {
  const attrs = [...new Set(facts.map(([, attribute]) => attribute))];
  const eavt = facts.map(([id, attribute, value]) => [
    id,
    attrs.indexOf(attribute),
    toWide(value),
    TRANSACTION,
  ]);
  return pack({ "schema-version": 1, "export-version": 2, db: { eavt, attrs, schema: "{}" } });
}

/** Roam writes large numbers with 64 bits. */
const toWide = (value: unknown): unknown =>
  typeof value === "number" && value > 2 ** 32 ? BigInt(value) : value;

export const page = (id: number, title: string, ...children: number[]): GraphFact[] => [
  [id, ":block/uid", `page-${id}`] as const,
  [id, ":node/title", title] as const,
  ...children.map((child) => [id, ":block/children", child] as const),
  [id, ":create/time", 1_614_229_626_805] as const,
  [id, ":create/user", 1] as const,
];

export const block = (
  id: number,
  string: string,
  order: number,
  parents: number[],
  ...children: number[]
) => [
  [id, ":block/uid", `block-${id}`] as const,
  [id, ":block/string", string] as const,
  [id, ":block/order", order] as const,
  ...parents.map((parent) => [id, ":block/parents", parent] as const),
  ...children.map((child) => [id, ":block/children", child] as const),
  [id, ":block/page", parents[0]] as const,
  [id, ":edit/time", 1_614_229_700_001] as const,
];

export const ANN: GraphFact[] = [
  [1, ":user/uid", "ann-uid"],
  [1, ":user/display-name", "Ann"],
  [1, ":user/photo-url", "https://a.example/ann.png"],
];
