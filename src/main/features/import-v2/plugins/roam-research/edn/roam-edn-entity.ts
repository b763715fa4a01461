/*
 * Folds the facts of a database, which come as single attributes and values, into one record for
 * an entity. startEntity makes the record with its number, and applyRoamDatom then looks the
 * attribute up in FOLDS and lets the function found there write one field. Single values replace
 * what was there before, while children and refs grow with the datoms, so their order is that of
 * arrival. ROAM_EDN_WANTED_ATTRIBUTES is taken from the keys of the same map, so a new entry in
 * FOLDS is wanted at once.
 */
import type { EdnValue } from "./roam-edn-datom-reader.ts";

/** A page, block, user or whatever else has a number in the database. Others are named by theirs. */
export interface RoamEdnEntity {
  readonly eid: number;
  children: number[] | undefined;
  open: boolean | undefined;
  order: number | undefined;
  refs: number[] | undefined;
  string: string | null | undefined;
  uid: string | undefined;
  createTime: number | undefined;
  createUser: number | undefined;
  editTime: number | undefined;
  editUser: number | undefined;
  graphName: string | undefined;
  title: string | undefined;
  userDisplayName: string | undefined;
  userUid: string | undefined;
  /** From 1 to 3. */
  heading: number | undefined;
  /** How the blocks below it are shown, as ":numbered". */
  viewType: string | undefined;
}

/** With all fields from the start: those that are added later take several times the memory. */
export const startEntity = (eid: number): RoamEdnEntity => ({
  eid,
  children: undefined,
  open: undefined,
  order: undefined,
  refs: undefined,
  string: undefined,
  uid: undefined,
  createTime: undefined,
  createUser: undefined,
  editTime: undefined,
  editUser: undefined,
  graphName: undefined,
  title: undefined,
  userDisplayName: undefined,
  userUid: undefined,
  heading: undefined,
  viewType: undefined,
});

type Fold = (entity: RoamEdnEntity, value: EdnValue) => void;
/**
 * Names the fields that can hold such a value, so that a fold for texts can't be bound to a field
 * of numbers.
 */
type FieldsOf<Value> = {
  [Field in keyof RoamEdnEntity]-?: [Value] extends [RoamEdnEntity[Field]] ? Field : never;
}[keyof RoamEdnEntity];

/**
 * Leaves out "string", whose own fold lets null through as well.
 */
const text =
  (field: Exclude<FieldsOf<string>, "string">): Fold =>
  (entity, value) => {
    if (typeof value === "string") entity[field] = value;
  };
const number =
  (field: Exclude<FieldsOf<number>, "eid">): Fold =>
  (entity, value) => {
    if (typeof value === "number") entity[field] = value;
  };
/**
 * Takes one id per call: 3 and then 6 give [3, 6]. The list starts with the first id, so an entity
 * without one keeps undefined, not an empty list.
 */
const numbers =
  (field: "children" | "refs"): Fold =>
  (entity, value) => {
    if (typeof value !== "number") return;
    if (entity[field]) entity[field].push(value);
    else entity[field] = [value];
  };

const FOLDS: ReadonlyMap<string, Fold> = new Map([
  [":block/children", numbers("children")],
  [":block/heading", number("heading")],
  [
    ":block/open",
    (entity, value) => {
      if (typeof value === "boolean") entity.open = value;
    },
  ],
  [":block/order", number("order")],
  [":block/refs", numbers("refs")],
  [
    ":block/string",
    (entity, value) => {
      // Null is kept here, apart from undefined, which means that no such datom came.
      if (typeof value === "string" || value === null) entity.string = value;
    },
  ],
  [":block/uid", text("uid")],
  [":children/view-type", text("viewType")],
  [":create/time", number("createTime")],
  [":create/user", number("createUser")],
  [":edit/time", number("editTime")],
  [":edit/user", number("editUser")],
  [":graph/name", text("graphName")],
  [":node/title", text("title")],
  [":user/display-name", text("userDisplayName")],
  [":user/uid", text("userUid")],
]);

export const ROAM_EDN_WANTED_ATTRIBUTES: ReadonlySet<string> = new Set(FOLDS.keys());

/** A value of a kind that the attribute can't have is ignored. */
export function applyRoamDatom(entity: RoamEdnEntity, attribute: string, value: EdnValue): void {
  // An attribute without an entry leaves the entity as it was.
  FOLDS.get(attribute)?.(entity, value);
}
