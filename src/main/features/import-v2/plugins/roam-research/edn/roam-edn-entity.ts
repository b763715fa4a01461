import type { EdnValue } from "./roam-edn-datom-reader.ts";

/** A page, block, user or whatever else has a number in the database. Others are named by theirs. */
export interface RoamEdnEntity {
  readonly eid: number;
  children?: number[];
  open?: boolean;
  order?: number;
  refs?: number[];
  string?: string | null;
  uid?: string;
  createTime?: number;
  createUser?: number;
  editTime?: number;
  editUser?: number;
  graphName?: string;
  title?: string;
  userDisplayName?: string;
  userUid?: string;
}

type Fold = (entity: RoamEdnEntity, value: EdnValue) => void;
type FieldsOf<Value> = {
  [Field in keyof RoamEdnEntity]-?: [Value] extends [RoamEdnEntity[Field]] ? Field : never;
}[keyof RoamEdnEntity];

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
const numbers =
  (field: "children" | "refs"): Fold =>
  (entity, value) => {
    if (typeof value !== "number") return;
    entity[field] ??= [];
    entity[field].push(value);
  };

const FOLDS: ReadonlyMap<string, Fold> = new Map([
  [":block/children", numbers("children")],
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
      if (typeof value === "string" || value === null) entity.string = value;
    },
  ],
  [":block/uid", text("uid")],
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
  FOLDS.get(attribute)?.(entity, value);
}
