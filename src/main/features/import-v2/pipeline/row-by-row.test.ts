import { expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { DiffStage } from "./diff-stage.ts";
import { DuplicateResolutionStage } from "./duplicate-resolution-stage.ts";
import { HierarchyStage } from "./hierarchy-stage.ts";
import {
  differencesOf,
  type PlainBlock,
  placesOf,
  withoutDuplicates,
  withoutUnknownContainers,
} from "./testing/row-by-row.ts";
import { stageRun } from "./testing/stage-context.ts";

const BLOCKS = 250;
const NAMES = 'a A ä a\u0308 日本 😀 \uffee "] \\ null %_ \u0000'.split(" ").concat("x".repeat(3000));
const CONTENTS = [
  "",
  "1",
  "1.0",
  "Text",
  "text",
  "text ",
  "é",
  "e\u0301",
  "😀\r\n\t'\"\\/\u2028",
  "\u0000\u0007",
];
const METADATA = [
  '{"a":[1,{"b":2,"c":null}],"version":1}',
  '{"version":1.0,"a":[1,{"c":null,"b":2}]}',
  '{"version":1,"a":[{"b":2,"c":null},1]}',
  '{"version":"1"}',
  '{"version":"\\u0031"}',
];

/** The same numbers in every run, each below the one given. */
function numbersFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

it.each([
  { seed: 1, isUpdate: false },
  { seed: 2, isUpdate: true },
  { seed: 3, isUpdate: true },
])("the stages find in whole tables what a look at each block finds: $seed", async ({ seed, isUpdate }) => {
  const random = numbersFrom(seed);
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)]!;
  const name = () => `${pick(NAMES)}${random(12)}`;
  const makeBlock = (_: unknown, index: number): PlainBlock => ({
    id: index + 1,
    source_uid: name(),
    content: pick(CONTENTS),
    mtime: 1 + random(2),
    structure_type: pick(["set", "tree"]),
    container: pick([null, "unknown", name(), name(), name(), name()]),
    sequence: random(3),
    is_boundary: random(2),
    is_entry: random(2),
    metadata: pick(METADATA),
  });
  const blocks = Array.from({ length: BLOCKS }, makeBlock);
  const changed = blocks.map((block, index) => {
    const other = makeBlock(undefined, index);
    const property = pick(Object.keys(block) as (keyof PlainBlock)[]);
    return { ...block, [property]: other[property] };
  });
  const stored = isUpdate ? withoutUnknownContainers(withoutDuplicates(changed)) : [];

  const { context, vault } = await stageRun(isUpdate ? { datastoreId: 1, eventType: "import" } : {});
  const { db } = vault.client;
  const { tempDb } = context;
  addRow(db, "datastore", { _id: 1, datasource: addRow(db, "datasource", {}) });
  for (const { id, container, ...block } of stored) addRow(db, "block", { ...block, _id: id, datastore: 1 });
  for (const { id, container } of stored) {
    const parent = stored.find(({ source_uid }) => source_uid === container);
    db.run("UPDATE block SET container = ? WHERE _id = ?", parent?.id ?? null, id);
  }
  for (const block of blocks) {
    const columns = Object.keys(block);
    const sql = `INSERT INTO new_state (${columns}, ctime) VALUES (${columns.map(() => "?")}, 0)`;
    tempDb.run(sql, ...Object.values(block));
  }

  tempDb.insertReadPartsSync([{ rootsFrom: "" }]);
  await new DuplicateResolutionStage().execute(context);
  await new DiffStage(vault.client).execute(context);
  await new HierarchyStage().execute(context);

  const single = withoutDuplicates(blocks);
  const expected = isUpdate ? withoutUnknownContainers(single) : single;
  const differences = tempDb.all<{ source_uid: string; diff_type: string; changes: string }>(
    "SELECT * FROM diff_result",
  );
  expect(
    Object.fromEntries(differences.map((row) => [row.source_uid, [row.diff_type, JSON.parse(row.changes)]])),
  ).toEqual(differencesOf(stored, expected));
  const places = tempDb.all<{ id: number; level: number; idPath: string }>(
    "SELECT new_state_id AS id, level, idPath FROM hierarchy ORDER BY hierarchy.id",
  );
  expect(places.map(({ id, level, idPath }) => [id, level, JSON.parse(idPath)])).toEqual(placesOf(expected));
});
