/*
 * Runs `DiffStage` against a vault and a temporary database and checks which blocks it finds
 * added, modified, deleted or unchanged. `updateOf` opens a run with a datastore, `store` adds
 * what the vault already has, `importBlocks` adds what the source now holds, and `diff` executes
 * the stage and reads its result, so it has to come last. Both sides start from the defaults of
 * `tempDbBlock`, so a root stored and imported under one name is equal until a test overrides
 * something. The mass deletion guard is also tested directly.
 */
import { describe, expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import type { PipelineReferences } from "../framework/pipeline-context.ts";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import type { SourcePart } from "../framework/source-part.ts";
import { tempDbBlock } from "../framework/testing/open-temp-database.ts";
import { DiffStage } from "./diff-stage.ts";
import { evaluateMassDeletionGuard } from "./mass-deletion-guard.ts";
import { type StageRun, stageRun } from "./testing/stage-context.ts";

const DATASTORE = 1;

/** From the place that it follows. */
async function updateOf(sourceDomain = "notes", refs: PipelineReferences = {}): Promise<StageRun> {
  // `refs` come last, so a test can replace the event type or add a reference such as
  // `isReparseMode`.
  const run = await stageRun({ datastoreId: DATASTORE, eventType: "update", ...refs });
  const { db } = run.vault.client;
  addRow(db, "datastore", {
    _id: DATASTORE,
    datasource: addRow(db, "datasource", {}),
    source_domain: sourceDomain,
  });
  const place = { path: "/notes", isOwn: true, isFollowed: true, noted: { path: "/notes" } };
  run.context.provide("readPlace", { place });
  return run;
}

/** The block that the vault has after an import of `tempDbBlock(sourceUid)`. */
function store(
  { vault }: StageRun,
  sourceUid: string,
  values: Readonly<Record<string, unknown>> = {},
): number {
  const { content, ctime, mtime, sequence, metadata } = tempDbBlock(sourceUid);
  // Only a block without a container is an entry by default. `values` are spread last below, so a
  // test can still say otherwise.
  const is_entry = values.container === undefined ? 1 : 0;
  const row = { source_uid: sourceUid, content, ctime, mtime, sequence, metadata, is_entry };
  return addRow(vault.client.db, "block", { ...row, datastore: DATASTORE, ...values });
}

/**
 * Unless a test passes `readParts`, the whole source counts as read, and a block of the vault that
 * is left out of `blocks` comes out as deleted. The names are keys of an object, so one call can't
 * import two blocks with the same name.
 */
function importBlocks(
  { context }: StageRun,
  blocks: Readonly<Record<string, Partial<PluginBlockOutput>>>,
  readParts: readonly SourcePart[] = [{ rootsFrom: "" }],
): Promise<void> {
  context.tempDb.insertReadPartsSync(readParts);
  const rows = Object.entries(blocks).map(([sourceUid, block]) =>
    tempDbBlock(sourceUid, { is_entry: block.container === undefined, ...block }),
  );
  return context.tempDb.insertNewStateBlocksBatch(rows);
}

async function diff(run: StageRun): Promise<Record<string, unknown>> {
  // The sorted rows also fix the order of the keys in the returned object, which the test of the
  // read parts relies on when it compares a list of names. Rows that shared a name would end up
  // under one key, the last of them winning.
  await new DiffStage(run.vault.client).execute(run.context);
  const rows = run.context.tempDb.all<{ source_uid: string; diff_type: string; changes: string }>(
    "SELECT * FROM diff_result ORDER BY source_uid",
  );
  return Object.fromEntries(
    rows.map(({ source_uid, diff_type, changes }) => [
      source_uid,
      changes === "[]" ? diff_type : [diff_type, ...JSON.parse(changes)],
    ]),
  );
}

describe("the comparison", () => {
  it("finds new, changed, deleted and equal blocks", async () => {
    const run = await updateOf();
    const root = store(run, "root");
    store(run, "moved", { container: root, root_id: root });
    store(run, "gone", { container: root, root_id: root });
    store(run, "same", { container: root, root_id: root });
    // A tab, quotes, a backslash and a control character all need escaping in JSON, so this text
    // shows that the changes survive being stored as JSON and parsed again.
    const content = 'Tab\t, "quotes" \\ and \u0001';
    await importBlocks(run, {
      root: {},
      moved: { content, mtime: new Date(5), is_entry: true, metadata: { a: 1 } },
      same: { container: "root" },
      added: { container: "root" },
    });

    // The vault holds the container as a row id, yet the change names it by its source uid,
    // "root". For `same`, the stored row id and the imported name therefore count as the same
    // container.
    expect(await diff(run)).toEqual({
      root: "unchanged",
      moved: [
        "modified",
        { property: "content", oldValue: "Text of moved", newValue: content },
        { property: "mtime", oldValue: 2, newValue: 5 },
        { property: "container", oldValue: "root", newValue: null },
        { property: "is_entry", oldValue: 0, newValue: 1 },
        { property: "metadata", oldValue: '{"version":1}', newValue: '{"version":1,"a":1}' },
      ],
      gone: "deleted",
      same: "unchanged",
      added: "added",
    });
    // The five blocks are each counted once: `root` and `same` make up the two unchanged ones.
    const stats = { added: 1, modified: 1, deleted: 1, unchanged: 2 };
    expect(run.context.stages.diff).toEqual({ stats, isNewDatastore: false });
  });

  it("takes over new dates, but keeps those that the source no longer tells", async () => {
    const run = await updateOf();
    const { db } = run.vault.client;
    const types = ["start", "end"].map((type) => addRow(db, "block_date_types", { type }));
    for (const uid of ["moved", "undated", "same"]) {
      const block = store(run, uid, { ctime: 9 });
      for (const type of types) addRow(db, "block_dates", { block, type, date_value: 20 });
    }
    // An invalid date stands for one that the source has but that can't be read.
    const unreadable = new Date(Number.NaN);
    const ctime = new Date(9);
    const day = new Date(20);
    // `moved` has one new date and one unreadable one, `undated` has no usable date at all, and
    // `same` gives its dates in another order than the vault.
    await importBlocks(run, {
      moved: { ctime, additional_dates: { start: new Date(30), end: unreadable } },
      undated: { ctime: unreadable, mtime: unreadable },
      same: { ctime, additional_dates: { end: day, start: day } },
    });

    // The unreadable `end` of `moved` falls back to the stored 20, while `start` goes from 20 to
    // 30. `undated` counts as unchanged because the vault's dates stand in for all that it lacks.
    expect(await diff(run)).toEqual({
      moved: [
        "modified",
        { property: "ctime", oldValue: 9, newValue: 9 },
        {
          property: "additional_dates",
          oldValue: '{"start":20,"end":20}',
          newValue: '{"start":30,"end":20}',
        },
      ],
      undated: "unchanged",
      same: "unchanged",
    });
  });

  it("has a document lose the date of its template, which an earlier version took for its own", async () => {
    const run = await updateOf();
    store(run, "offer", { ctime: Date.parse("2013-12-23T23:15:00Z") });
    await importBlocks(run, { offer: { ctime: new Date(0) } });
    await diff(run);
    // The check is on `new_state`, not on the result of the comparison: what the stage leaves
    // there shows which of the two dates won. Here the 0 from the source replaces the stored date.
    expect(run.context.tempDb.get("SELECT ctime FROM new_state")).toEqual({ ctime: 0 });
  });

  it("knows an event on the first day of 1970 from one whose date can't be read", async () => {
    const run = await updateOf();
    const { db } = run.vault.client;
    const type = addRow(db, "block_date_types", { type: "startDate" });
    // One hour before the epoch, which is midnight on 1 January 1970 where clocks are an hour
    // ahead of UTC. The import gives the epoch itself, a valid date that must replace this one and
    // not be taken for a missing one.
    addRow(db, "block_dates", { block: store(run, "event"), type, date_value: -3_600_000 });
    await importBlocks(run, { event: { additional_dates: { startDate: new Date(0) } } });
    await diff(run);
    expect(run.context.tempDb.get("SELECT additional_dates AS dates FROM new_state")).toEqual({
      dates: '{"startDate":0}',
    });
  });

  it("takes metadata for equal that only stand in another order, or that the application added to", async () => {
    const run = await updateOf();
    // `tempDbBlock` adds `version: 1` to the metadata of an import, so the stored texts have to
    // carry it too if they are to count as equal.
    store(run, "reordered", { metadata: '{"a":{"x":1,"y":[1,2]},"version":1}' });
    store(run, "promoted", { metadata: '{"version":1,"relatedDatastore":"guid"}' });
    store(run, "edited", { metadata: '{"a":1,"version":1}' });
    store(run, "list", { metadata: '{"version":1,"a":[1,2]}' });
    await importBlocks(run, {
      reordered: { metadata: { a: { y: [1, 2], x: 1 } } },
      promoted: {},
      edited: { content: "New", metadata: { a: 1 } },
      list: { metadata: { a: [2, 1] } },
    });

    // `toMatchObject` still compares the length of arrays, so `edited` must list its content
    // alone, although its metadata keys stand in another order. The order within a list does
    // count, as [1,2] against [2,1] shows.
    expect(await diff(run)).toMatchObject({
      reordered: "unchanged",
      promoted: "unchanged",
      edited: ["modified", { property: "content" }],
      list: ["modified", { property: "metadata" }],
    });
    expect(run.context.stages.diff).toMatchObject({ stats: { modified: 2, unchanged: 2 } });
  });

  it("does not mind a parent that is missing, or blocks of the vault that share a name", async () => {
    const run = await updateOf();
    store(run, "orphan");
    store(run, "twin");
    store(run, "twin", { content: "The other" });
    // `is_entry` is set by hand because `importBlocks` would make a block with a container a
    // non-entry, and that would differ from the stored root. The unknown container itself counts
    // as none. `twin` equals the first of the two stored rows.
    await importBlocks(run, { orphan: { container: "unknown", is_entry: true }, twin: {} });
    expect(await diff(run)).toEqual({ orphan: "unchanged", twin: "unchanged" });
  });

  it("needs no datastore", async () => {
    // Without a `datastoreId` there is nothing to compare with, so each block is new and
    // `isNewDatastore` is true.
    const run = await stageRun({ eventType: "import" });
    await importBlocks(run, { a: {}, b: { container: "a" } });
    expect(await diff(run)).toEqual({ a: "added", b: "added" });
    expect(run.context.stages.diff).toMatchObject({ isNewDatastore: true });
  });
});

describe("what the plugin could not read", () => {
  it("stays as it is, with all below it and what holds it", async () => {
    const run = await updateOf();
    const folder = store(run, "folder");
    const file = store(run, "folder/file", { container: folder, metadata: '{"b":1,"a":2}' });
    const text = store(run, "text", { container: file });
    store(run, "folder/gone", { container: folder });
    const seen = store(run, "seen");
    store(run, "seen/half", { container: seen });
    const { db } = run.vault.client;
    addRow(db, "block_dates", {
      block: text,
      type: addRow(db, "block_date_types", { type: "due" }),
      date_value: 7,
    });
    await importBlocks(run, { seen: {}, new: {} });
    // These names cover three cases: a block missing from the import, one that was imported but
    // perhaps not with all that it holds, and one that the vault does not know, which leaves no
    // trace in the result.
    for (const uid of ["folder/file", "seen", "never imported"]) run.context.tempDb.insertUnreadSync({ uid });

    // `folder` stays only because it holds the unread file, so its other child `folder/gone` is
    // still deleted. `seen` was imported, but being unread as well it keeps `seen/half`.
    expect(await diff(run)).toEqual({
      folder: "unchanged",
      "folder/file": "unchanged",
      text: "unchanged",
      "folder/gone": "deleted",
      seen: "unchanged",
      "seen/half": "unchanged",
      new: "added",
    });
    // The four are `folder`, `folder/file`, `text` and `seen/half`; `seen` came with the import
    // and is not counted.
    expect(run.context.warnings).toMatchObject([{ code: "UNREAD_KEPT", details: { count: 4 } }]);
    // A kept block must also keep its dates, so the row that the stage puts into `new_state` has
    // to carry the one from the vault.
    const sql = "SELECT additional_dates AS dates FROM new_state WHERE source_uid = 'text'";
    expect(run.context.tempDb.get(sql)).toEqual({ dates: '{"due":7}' });
  });

  it("can be all roots whose names begin alike", async () => {
    const run = await updateOf();
    for (const root of ["card-1", "card-2", "chat-1"])
      store(run, `${root}:text`, { container: store(run, root) });
    await importBlocks(run, { "card-1": {} });
    // A prefix covers only the roots that the import lacks. `card-2` is kept with its text, but
    // `card-1` was imported, so its missing text is deleted, unlike what happens below a block
    // that is itself named as unread. `chat-1` does not match the prefix.
    run.context.tempDb.insertUnreadSync({ rootsFrom: "card-" });
    expect(await diff(run)).toEqual({
      "card-1": "unchanged",
      "card-1:text": "deleted",
      "card-2": "unchanged",
      "card-2:text": "unchanged",
      "chat-1": "deleted",
      "chat-1:text": "deleted",
    });
  });

  it.each<[what: string, parts: readonly SourcePart[], gone: readonly string[], kept: readonly string[]]>([
    ["nothing", [], [], ["Chats", "Text of note", "Text of talk"]],
    ["a block", [{ uid: "talk" }], ["talk:2"], ["Chats", "Text of note"]],
    [
      "what holds others",
      [{ uid: "chats" }],
      ["chat", "chat:1", "chats", "lost"],
      ["Text of note", "Text of talk"],
    ],
    ["some roots", [{ rootsFrom: "note" }], ["note", "note:1"], ["Chats", "Text of talk"]],
  ])("goes only with its part: %s was read", async (_, parts, gone, kept) => {
    const run = await updateOf();
    // A container that is no entry itself but holds two entries. Naming it as a read part covers
    // all below it, so `chat`, `chat:1` and `lost` go along with it.
    const chats = store(run, "chats", { content: "Chats", is_entry: 0, is_boundary: 1 });
    const chat = store(run, "chat", { container: chats, is_entry: 1 });
    store(run, "chat:1", { container: chat });
    store(run, "lost", { container: chats, is_entry: 1 });
    const talk = store(run, "talk", { is_entry: 1 });
    for (const text of ["talk:1", "talk:2"]) store(run, text, { container: talk });
    store(run, "note:1", { container: store(run, "note", { is_entry: 1 }) });
    // The import is the same in each case; only the parts differ. `talk:2` is missing from it each
    // time, yet is deleted only where `talk` was declared as read.
    await importBlocks(run, { talk: { is_entry: true }, "talk:1": { container: "talk" } }, parts);
    const changes = await diff(run);
    expect(Object.keys(changes).filter((uid) => changes[uid] === "deleted")).toEqual(gone);
    // Parts are named by the content of their topmost block. `talk` is among them wherever its
    // part was not declared, even though the import brought the block.
    expect(run.context.missingParts?.names).toEqual(kept);
  });
});

describe("a source that its plugin can't read properly", () => {
  const sourceSchema = { family: "chat", version: "v9", confidence: 90, method: "probe", compatible: false };

  // An incompatible schema stops an update but only adds a warning to a first import. A
  // `compatible` of null, neither yes nor no, passes without a warning.
  it.each([
    { eventType: "update", compatible: false, code: "SCHEMA_INCOMPATIBLE_UPDATE_BLOCKED" },
    { eventType: "import", compatible: false, warnings: ["schema-incompatible-source"] },
    { eventType: "update", compatible: null, warnings: [] },
  ] as const)("as $eventType, compatible: $compatible", async ({ eventType, compatible, ...expected }) => {
    const run = await updateOf("notes", { eventType });
    await importBlocks(run, { a: {} });
    const pluginMetadata = { sourceSchema: { ...sourceSchema, compatible } };
    // The stage takes the schema from the metadata of the transformation, so they must be provided
    // before `diff` runs. The datasource name given here opens the error message.
    run.context.provide("transformation", { datasourceName: "Chats", pluginMetadata });
    if ("code" in expected) {
      await expect(diff(run)).rejects.toMatchObject({
        code: expected.code,
        message: expect.stringMatching(
          /^Chats source schema is unrecognized \(pipeline gate\).*'v9'.*'chat'/,
        ),
      });
      // A refused update must not leave metadata of the diff behind.
      expect(run.context.stages).not.toHaveProperty("diff");
    } else {
      await diff(run);
      expect(run.context.warnings.map(({ code }) => code)).toEqual(expected.warnings);
    }
  });
});

describe("a project's datastore", () => {
  const NOT_ROOT = "PROJECT_DATASTORE_REGION_SCOPE_NOT_WORKSPACE_ROOT";

  // The vault has two separate roots with a child each, and the import brings only the workspace
  // root. Neither `file` nor anything of the documents is in it.
  async function project() {
    const run = await updateOf("project");
    const workspace = store(run, "workspace", { metadata: '{"type":"workspace_root"}' });
    const inWorkspace = store(run, "file", { container: workspace, root_id: workspace });
    const documents = store(run, "documents", { metadata: '{"type":"document_root"}' });
    store(run, "document", { container: documents, root_id: documents });
    await importBlocks(run, { workspace: { metadata: { type: "workspace_root" } } });
    return { run, workspace, inWorkspace, documents };
  }

  it("is compared only within its workspace", async () => {
    const { run, workspace } = await project();
    run.context.setRef("regionScope", { rootId: workspace });
    // The stored metadata have no `version` while the imported ones do, which accounts for the
    // single change of `workspace`; `{}` accepts it whatever its property.
    expect(await diff(run)).toMatchObject({ workspace: ["modified", {}], file: "deleted" });
    // The counts matter here, because `toMatchObject` would overlook extra keys. One modified and
    // one deleted leave no room for the two blocks of the documents, which are outside the region.
    expect(run.context.stages.diff).toMatchObject({ stats: { modified: 1, deleted: 1, unchanged: 0 } });
  });

  it("refuses updates of anything else", async () => {
    const { run, inWorkspace, documents } = await project();
    await expect(diff(run)).rejects.toMatchObject({
      code: "PROJECT_DATASTORE_RECONCILE_REQUIRES_REGION_SCOPE",
    });
    // Each case fails for its own reason: a root of another type, a block within the workspace
    // whose metadata have no type, and an id without a row. They share one run, in which only the
    // reference changes.
    const refusals = [
      { rootId: documents, rowFound: true, metadataType: "document_root" },
      { rootId: inWorkspace, rowFound: true, metadataType: null },
      { rootId: 999, rowFound: false, metadataType: null },
    ];
    for (const details of refusals) {
      run.context.setRef("regionScope", { rootId: details.rootId });
      await expect(diff(run)).rejects.toMatchObject({ code: NOT_ROOT, details });
    }
  });
});

describe("many deletions", () => {
  it("stop an update", async () => {
    const run = await updateOf();
    for (let number = 0; number < 60; number += 1) store(run, `block-${number}`);
    await importBlocks(run, { "block-0": {} });
    await expect(diff(run)).rejects.toMatchObject({
      code: "MASS_DELETION_BLOCKED",
      details: { plannedDeletions: 59, previousCount: 60 },
    });
  });

  it("don't count where new texts of the same entry replace them, one for one", async () => {
    // The vault has 101 blocks, the story and its 100 texts. With 51 new texts, 100 - 51 = 49
    // deletions are left, and the update passes. With 40, 60 are left, which is more than half of
    // 101, and it is blocked.
    const rewrite = async (newCount: number) => {
      const run = await updateOf();
      const story = store(run, "story");
      for (let number = 0; number < 100; number++) store(run, `old-${number}`, { container: story });
      const texts = Array.from({ length: newCount }, (_, number) => [
        `new-${number}`,
        { container: "story" },
      ]);
      await importBlocks(run, { story: {}, ...Object.fromEntries(texts) });
      return diff(run);
    };
    await rewrite(51);
    await expect(rewrite(40)).rejects.toMatchObject({
      details: { plannedDeletions: 60, previousCount: 101 },
    });
  });

  // The cases mark out two bounds that must both be reached: 49 of 49 is too few in number, and 50
  // of 101 is just under half, while 50 of 100 is exactly half and is blocked. A previous count of
  // 0 must not let 50 deletions through.
  it.each([
    { plannedDeletions: 49, previousCount: 49, blocked: false },
    { plannedDeletions: 50, previousCount: 100, blocked: true },
    { plannedDeletions: 50, previousCount: 101, blocked: false },
    { plannedDeletions: 50, previousCount: 0, blocked: true },
  ])("$plannedDeletions of $previousCount: $blocked", ({ blocked, ...deletion }) => {
    expect(evaluateMassDeletionGuard(deletion).blocked).toBe(blocked);
  });
});

it("marks all blocks for a new parse, each with its own row in the vault", async () => {
  // A project's datastore with no region scope would be refused as an update, but a new parse goes
  // through.
  const run = await updateOf("project", { eventType: "reparse", isReparseMode: true });
  const first = store(run, "twin");
  store(run, "twin", { content: "The other" });
  const child = store(run, "child", { container: first, root_id: first });
  // Inserted directly, because `importBlocks` takes its blocks from an object and could not hold
  // `twin` twice.
  await run.context.tempDb.insertNewStateBlocksBatch([
    tempDbBlock("twin"),
    tempDbBlock("twin", { content: "The other" }),
    tempDbBlock("child", { container: "twin" }),
  ]);

  // The change has null on both sides: it marks the block for parsing and does not describe a
  // difference in content.
  const parseAgain = ["modified", { property: "content", oldValue: null, newValue: null }];
  expect(await diff(run)).toEqual({ twin: parseAgain, child: parseAgain });
  const previous = run.context.tempDb.all(
    "SELECT content, block_primary_key AS id, block_root_id AS root FROM previous_state ORDER BY id",
  );
  // Of the two stored twins, the first row alone is in the previous state, with its own id.
  // `child` keeps its id and its root, so both names lead back to one row of the vault.
  expect(previous).toEqual([
    { content: "Text of twin", id: first, root: null },
    { content: "Text of child", id: child, root: first },
  ]);
  expect(run.context.stages.diff).toMatchObject({ stats: { modified: 2 } });
});
