/*
 * Runs the filter, count and aggregate actions against a temporary vault and checks their answers,
 * partly as raw envelopes and partly as the text that a model gets to read. `startQueries` builds
 * a small set of blocks in datastores of differing visibility, and the tests ask through its
 * `query` helper as a user or as an agent. Tests that need other data delete the blocks first and
 * add their own. Expected numbers follow from the blocks' times, containers and entry flags, so a
 * change to the shared blocks shifts many of them.
 */
import { expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import {
  AGENT,
  agentOf,
  type Caller,
  startVaultActions,
  USER,
  VAULT,
} from "../../block-navigation/testing/start-vault-actions.ts";
import {
  createAggregateDimensionAction,
  createAggregateTemporalAction,
} from "../aggregates/create-aggregate-actions.ts";
import {
  projectAggregateDimension,
  projectAggregateTemporal,
  projectQueryCount,
} from "../tool-results/project-counts.ts";
import { CITABLE_HITS } from "../tool-results/project-vault-hits-for-agent.ts";
import { createQueryCountAction } from "./create-query-count-action.ts";
import { createQueryFilterAction } from "./create-query-filter-action.ts";

const DAY_MS = 86_400_000;

/**
 * A cast gives answers this type, so nothing checks it at run time. A refusal arrives as a string
 * instead, which the tests match with `toContain`.
 */
interface Answer {
  readonly hits: readonly { readonly id: number }[];
  readonly limitations: readonly string[];
  readonly summary: { readonly total: number; readonly entries: number };
}

/**
 * Six blocks lie in five datastores: an ordinary one, an archive, one denied to AI, one being
 * deleted and one of a project. Each visibility rule thus has a block that shows whether it holds.
 */
async function startQueries() {
  const vault = await startVaultActions((parts) => [
    createQueryFilterAction(parts),
    createQueryCountAction(parts),
    createAggregateTemporalAction(parts),
    createAggregateDimensionAction(parts),
  ]);
  const archive = vault.addDatastore({ name: "Archive" });
  const secrets = vault.addDatastore({ ai_access: "denied" });
  const doomed = vault.addDatastore({ status: "deleting" });
  const drafts = vault.addDatastore({ source_domain: "project" });
  // `days` counts from the start of 1970, and `ctime` 0 leaves the blocks without a date of their
  // own. `values` is spread last, so it can turn a block into an entry or change its structure.
  const add = (name: string, datastore: number, days: number, values = {}) =>
    vault.addBlock(name, { datastore, ctime: 0, mtime: days * DAY_MS, is_entry: 0, ...values });
  const ids = {
    note: add("note", vault.notes, 1, { is_entry: 1 }),
    young: add("young", vault.notes, 40),
    old: add("old", archive, 2, { structure_type: "set" }),
    secret: add("secret", secrets, 3),
    doomed: add("doomed", doomed, 4),
    draft: add("draft", drafts, 5),
  };
  // `input` follows the default `vaultId`, so a test can name another vault, as the one with
  // `vault-2b` does.
  const query = async (action: string, input: object = {}, caller = USER) =>
    (await vault.ask(`vault.${action}`, { vaultId: VAULT, ...input }, caller)) as Answer;
  return { ...vault, archive, drafts, ids, query, secrets };
}

const filter = (...predicates: readonly object[]) => ({ filter: { predicates } });

it("lists the blocks that pass all predicates and are there for the caller", async () => {
  const { archive, drafts, ids, notes, query, secrets } = await startQueries();
  const list = async (input: object = {}, caller = USER) => {
    // Sorting by the last change gives a definite order, because all these blocks share the
    // `ctime` 0.
    const sort = { field: "editedTime", direction: "desc" };
    const { hits } = await query("query.filter", { sort, ...input }, caller);
    return hits.map(({ id }) => id);
  };
  // By days of change this is 40, 3, 2, 1. The user sees the secret block, but neither the one
  // being deleted nor the project's draft.
  expect(await list()).toEqual([ids.young, ids.secret, ids.old, ids.note]);
  // For the agent the secret block is gone before paging: of young, old and note, offset 1 passes
  // over young.
  expect(await list({ limit: 2, offset: 1 }, AGENT)).toEqual([ids.old, ids.note]);
  // Naming the denied datastore in the agent's scope doesn't open it.
  expect(await list({}, agentOf(archive, secrets))).toEqual([ids.old]);
  expect(await list(filter({ type: "is-entry-eq", value: true }))).toEqual([ids.note]);
  expect(await list(filter({ type: "structure-type-eq", structureType: "set" }))).toEqual([ids.old]);
  // Two days after the start of 1970 is exactly when `old` was changed. It passes both predicates
  // together only because each bound includes its own moment.
  const exactly = (type: string) => ({ type, ts: "1970-01-03T00:00:00Z" });
  expect(await list(filter(exactly("edited-after"), exactly("edited-before")))).toEqual([ids.old]);

  // The project's datastore was asked for by name, so the answer has to say why it gave nothing.
  // The same note appears under `excluded` and among the limitations, and the datastore is missing
  // from those searched.
  const note = `project-datastore-excluded:${drafts}`;
  expect(
    await query("query.filter", filter({ type: "datastore-in", datastoreIds: [notes, drafts] })),
  ).toEqual({
    hits: [
      {
        id: ids.note,
        sourceUid: expect.any(String),
        uri: `kestrune://block/${ids.note}`,
        datastoreId: notes,
        datastoreName: "Notes",
        datasourceName: "files",
        excerpt: "note",
        ctime: "1970-01-01T00:00:00.000Z",
        mtime: "1970-01-02T00:00:00.000Z",
        documentId: ids.note,
        title: "note",
      },
      expect.objectContaining({ id: ids.young }),
    ],
    derivation_method: "filter-match",
    scope: {
      applied_filters: { predicates: [{ type: "datastore-in", datastoreIds: [notes, drafts] }] },
      datastores_searched: [notes],
      excluded: [note],
    },
    limitations: [note],
  });
  expect(await query("query.filter", { vaultId: "vault-2b" })).toMatchObject({
    limitations: ["vault-access-denied"],
  });
});

it("counts them, whole and by datastore", async () => {
  // Counting differs from listing: the project's draft is included here. The agent gets note,
  // young, old and draft, which makes 4, and just `note` is an entry.
  const { archive, drafts, notes, query } = await startQueries();
  const byDatastore = await query("query.count", { groupBy: "datastore" }, AGENT);
  const breakdown = [
    { key: `${notes}`, count: 2, entries: 1 },
    { key: `${archive}`, count: 1, entries: 0 },
    { key: `${drafts}`, count: 1, entries: 0 },
  ];
  expect(byDatastore).toMatchObject({
    scope: { datastores_searched: [notes, archive, drafts] },
    summary: { total: 4, entries: 1, breakdown },
  });
  expect(projectQueryCount(byDatastore)?.text).toBe(
    `4 blocks in 1 entry. Breakdown: ${notes}=2 blocks in 1 entry, ${archive}=1 block in 0 entries, ${drafts}=1 block in 0 entries`,
  );
  // The user also has the secret block, hence 5. A grouping that isn't supported costs the
  // breakdown but not the total.
  const whole = await query("query.count", { groupBy: "tag" });
  expect(whole).toMatchObject({ limitations: ["grouping-not-supported:tag"], summary: { total: 5 } });
  expect(projectQueryCount(whole)).toMatchObject({
    text: "5 blocks in 1 entry. Limitations: grouping-not-supported:tag.",
    structuredContent: { total: 5, entries: 1, limitations: ["grouping-not-supported:tag"] },
  });
  // An answer without a summary has nothing to project, which has to differ from a count of zero.
  expect(projectQueryCount({ hits: [] })).toBeUndefined();
});

it("never gives a number where it has failed", async () => {
  const { query, vault } = await startQueries();
  // Counting entries reads this table, so the query now fails inside the vault.
  vault.run("DROP TABLE block_entry");
  const failed = projectQueryCount(await query("query.count"));
  expect(failed).toMatchObject({
    text: "Nothing could be counted. Limitations: query-error.",
    structuredContent: { limitations: ["query-error"] },
  });
  // A total of 0 would read as an empty vault, so the property has to be absent altogether.
  expect(failed?.structuredContent).not.toHaveProperty("total");
});

it("counts mails, calendars and what lies in folders as people do", async () => {
  const { addBlock, addDatastore, notes, query, vault } = await startQueries();
  // The shared blocks would disturb the sums below.
  vault.run("DELETE FROM block");
  const january = { ctime: Date.UTC(2024, 0, 9) };
  const folder = addBlock("Inbox", january);
  const mails = ["Rent", "Trip", "Party"].map((subject) => {
    const inFolder = { container: folder, root_id: folder };
    const mail = addBlock(subject, { ...january, ...inFolder, is_entry: 1 });
    // Every mail gets three blocks, two dated in January and one without a `ctime`. With the
    // folder that makes 1 + 3 × (1 + 3) = 13 blocks, of which 3 are entries.
    for (const time of [january, january, { ctime: 0 }]) {
      addBlock(`About ${subject}`, { ...time, container: mail, root_id: folder });
    }
    return mail;
  });
  // Without a `field`, the three blocks that have no `ctime` still fall into January with the
  // rest.
  const byMonth = await query("aggregate.temporal");
  expect(projectAggregateTemporal(byMonth)?.text).toBe("Temporal buckets: 2024-01=13 blocks in 3 entries");
  // By `ctime` alone they get a bucket of their own: 13 - 3 = 10 remain in January. That bucket
  // has 0 entries because the mails themselves are dated.
  const byCreation = await query("aggregate.temporal", { field: "ctime" });
  expect(projectAggregateTemporal(byCreation)?.text).toBe(
    "Temporal buckets: 2024-01=10 blocks in 3 entries, no date=3 blocks in 0 entries",
  );

  // Counts and lists the same root. Both have to agree on what lies below it, and the default
  // limit of 50 leaves room for all 13 hits.
  const below = async (rootId: number) => {
    const inRoot = filter({ type: "root-eq", rootId });
    const { total, entries } = (await query("query.count", inRoot)).summary;
    const { hits } = await query("query.filter", inRoot);
    expect(hits).toHaveLength(total);
    return { total, entries };
  };
  // The root itself is included: the folder with its 12 blocks, then one mail with its three.
  expect(await below(folder)).toEqual({ total: 13, entries: 3 });
  expect(await below(mails[1]!)).toEqual({ total: 4, entries: 1 });

  const datasource = addRow(vault, "datasource", { name: "ics-calendar" });
  // Both calendar blocks carry `is_entry` 1, yet just the event may count as an entry.
  const inCalendar = { datastore: addDatastore({ datasource }), is_entry: 1 };
  const calendar = addBlock("Work", inCalendar);
  addBlock("Dentist", { ...inCalendar, container: calendar, root_id: calendar });
  // Two more blocks make 15, but one more entry makes 4.
  expect(await query("query.count", { groupBy: "datastore" })).toMatchObject({
    summary: { total: 15, entries: 4, breakdown: [{ key: `${notes}`, entries: 3 }, { entries: 1 }] },
  });
});

it("lists what there is to read, a table as a whole, in full pages", async () => {
  const { addBlock, query, vault } = await startQueries();
  vault.run("DELETE FROM block");
  // Marks a block as a cell of a table. Below, the texts of a single character, `a` and `b`, get
  // it.
  const isCell = { metadata: '{"blockType":"table-cell"}' };
  // Blank texts and cells are to be passed over, which leaves First, Table and Last.
  const texts = ["First", "", " \n\t", "Table", "a", "b", "Last"];
  // `mtime` falls from 100 to 94 along the texts, matching the order in which the pages are
  // expected.
  const [first, , , table, , , last] = texts.map((text, index) =>
    addBlock(text, { mtime: 100 - index, ...(text.length === 1 && isCell) }),
  );
  // An entry is listed even without any text, unlike the blank blocks above, and comes last.
  const untitled = addBlock("", { mtime: 1, is_entry: 1 });
  // Puts the limitations behind the ids, so that one comparison covers a page and its pointer to
  // the next.
  const list = async (offset: number) => {
    const { hits, limitations } = await query("query.filter", { limit: 2, offset });
    return [...hits.map(({ id }) => id), ...limitations];
  };
  // Four blocks are listed, two to a page. If blank texts and cells were dropped after paging, the
  // first page would hold `First` alone. The second page is full but names no further offset,
  // since nothing follows it.
  expect([await list(0), await list(2), await list(4)]).toEqual([
    [first, table, "more-from-offset:2"],
    [last, untitled],
    [],
  ]);
});

it("refuses a model's question about what isn't there for it", async () => {
  const { archive, ids, notes, query, secrets } = await startQueries();
  const within = (...datastoreIds: number[]) => filter({ type: "datastore-in", datastoreIds });
  for (const action of ["query.count", "query.filter", "aggregate.temporal", "aggregate.dimension"]) {
    // The dimension action needs a `dimension` in its input; for the others the spread of `false`
    // adds nothing.
    const ask = (input: object, caller: Caller) =>
      query(action, { ...input, ...(action.endsWith("dimension") && { dimension: "datastore" }) }, caller);
    // The refusals hold for an agent, for the user's own account when it asks through MCP, and for
    // an agent whose scope names the denied datastore.
    for (const caller of [AGENT, { ...USER, surface: "mcp" as const }, agentOf(notes, secrets)]) {
      // A denied datastore and one that doesn't exist have to give the same answer, or the
      // difference would reveal that the denied one is there.
      for (const id of [secrets, 999]) {
        expect(await ask(within(id), caller), action).toContain(`There is no datastore ${id} here.`);
        // With one known datastore left, the question is answered for that one, and the other is
        // reported as not found.
        expect(await ask(within(id, notes), caller), action).toMatchObject({
          limitations: [`datastore-not-found:${id}`],
          scope: { applied_filters: { predicates: [{ datastoreIds: [notes] }] } },
        });
      }
      // The same holds for blocks: a secret one is answered like one that doesn't exist.
      for (const rootId of [ids.secret, 999]) {
        const inRoot = filter({ type: "root-eq", rootId });
        expect(await ask(inRoot, caller), action).toContain(`There is no block ${rootId} here.`);
      }
    }
    // The user asking directly gets no such note; the unknown id simply matches nothing.
    expect(await ask(within(999, archive), USER)).not.toHaveProperty("limitations[0]");
  }
});

it("counts them by time and by dimension", async () => {
  const { archive, notes, query } = await startQueries();
  // Covers the archive as well as the notes: `note` and `old` were changed in January, on days 1
  // and 2, and `young` on day 40, which is 10 February.
  const inNotes = filter({ type: "datastore-in", datastoreIds: [notes, archive] });
  const months = await query("aggregate.temporal", { ...inNotes, field: "mtime" });
  expect(months).toMatchObject({
    hits: [],
    limitations: [],
    summary: {
      buckets: [
        { key: "1970-01", count: 2, entries: 1 },
        { key: "1970-02", count: 1, entries: 0 },
      ],
    },
  });
  expect(projectAggregateTemporal(months)?.text).toBe(
    "Temporal buckets: 1970-01=2 blocks in 1 entry, 1970-02=1 block in 0 entries",
  );
  // The window is about the time that is counted by.
  const since = filter({ type: "edited-after", ts: "1970-01-02T00:00:00Z" });
  // Counted by `ctime`, the window of the `edited-after` predicate applies to `ctime` too. All of
  // these blocks have 0 there, so none is left, and the answer tells that undated ones were passed
  // over.
  const none = await query("aggregate.temporal", { ...since, field: "ctime" });
  expect(none).toMatchObject({ limitations: ["empty-scope", "undated-left-out"], summary: { buckets: [] } });
  expect(projectAggregateTemporal(none)?.text).toBe(
    "Temporal buckets: (none). Limitations: empty-scope. Entries without a date, and rows of tables, were left out: search for them without a time.",
  );

  // The secret block is missing for the agent. Note, young and draft are sequences, and `old` was
  // made a set.
  const types = await query("aggregate.dimension", { dimension: "structure-type" }, AGENT);
  expect(projectAggregateDimension(types)?.text).toBe(
    "Buckets by structure-type: sequence=3 blocks in 1 entry, set=1 block in 0 entries",
  );
  // Without a supported dimension there is nothing to fall back on, so the buckets stay empty.
  expect(await query("aggregate.dimension", { dimension: "tag" })).toMatchObject({
    limitations: ["dimension-not-supported:tag"],
    summary: { dimension: "tag", buckets: [] },
  });
});

it("takes what has no date for neither old nor new, and finds appointments by when they take place", async () => {
  const { addBlock, query, vault } = await startQueries();
  vault.run("DELETE FROM block");
  const add = (name: string, ctime: number) => addBlock(name, { ctime, mtime: ctime, is_entry: 1 });
  // Entered in January 2023 but taking place on 11 June 2024, as months count from 0. The two
  // dates lie in different years, so each result shows which one was used.
  const dentist = add("dentist", Date.UTC(2023, 0, 9));
  const type = addRow(vault, "block_date_types", { type: "startDate" });
  addRow(vault, "block_dates", { block: dentist, type, date_value: Date.UTC(2024, 5, 11, 9) });
  // A time of 0 means that the date is unknown, not that it is 1970.
  add("undated", 0);
  add("another", 0);
  add("letter", Date.UTC(2023, 3, 1));

  // Builds a window from two predicates of one kind, `dated` or `edited`.
  const between = (kind: string, start: string, end: string) =>
    filter({ type: `${kind}-after`, ts: start }, { type: `${kind}-before`, ts: end });
  const inJune = ["2024-06-01T00:00:00+02:00", "2024-06-30T23:59:59+02:00"] as const;
  const undated = { limitations: ["undated-left-out"] };
  // Found by its start, though it was entered the year before. The two undated blocks are
  // mentioned as left out instead of being dropped silently.
  expect(await query("query.filter", between("dated", ...inJune))).toMatchObject({
    hits: [{ id: dentist }],
    ...undated,
  });
  const counted = await query("query.count", { ...between("dated", ...inJune), groupBy: "datastore" });
  expect(counted).toMatchObject({ summary: { total: 1, breakdown: [{ count: 1 }] }, ...undated });
  // By the last change nothing falls into June 2024, because the appointment was last changed when
  // it was entered.
  expect(await query("query.filter", between("edited", ...inJune))).toMatchObject({ hits: [], ...undated });
  // Read as a date, 0 would lie before 2010 and both undated blocks would match. The expected
  // count is 0.
  const until2010 = filter({ type: "edited-before", ts: "2010-01-01T00:00:00Z" });
  const none = await query("query.count", until2010);
  expect(projectQueryCount(none)?.text).toBe(
    "0 blocks in 0 entries. Entries without a date, and rows of tables, were left out: search for them without a time.",
  );
  // Without a window nothing is left out: the undated blocks show in a bucket of their own and no
  // limitation is needed.
  const years = await query("aggregate.temporal", { bucket: "year" });
  expect(years).toMatchObject({ limitations: [] });
  expect(projectAggregateTemporal(years)?.text).toBe(
    "Temporal buckets: 2023=1 block in 1 entry, 2024=1 block in 1 entry, no date=2 blocks in 2 entries",
  );
});

it("lists a month in its order, with appointments among mails, and the last changes with their times", async () => {
  const { addBlock, query, vault } = await startQueries();
  vault.run("DELETE FROM block");
  const type = addRow(vault, "block_date_types", { type: "startDate" });
  // Takes the parts as local time, so that the expected 14:30 holds in whatever zone the tests
  // run.
  const june = (day: number) => +new Date(2024, 5, day, 14, 30);
  // An `mtime` of 5 milliseconds keeps the mails out of the question about changes since 2024.
  const addMail = (day: number) => addBlock(`Mail ${day}`, { ctime: june(day), mtime: 5, is_entry: 1 });
  const addAppointment = (day: number) => {
    // The later an appointment, the earlier it was entered: that of 5 June on 25 April, that of 2
    // June on 28 April. Order by date and order by change are therefore opposite.
    const entered = +new Date(2024, 3, 30 - day, 9, 30);
    const start = { startDate: new Date(june(day)).toISOString() };
    const metadata = JSON.stringify({ entity: { type: "Event", properties: start } });
    const id = addBlock(`Appointment ${day}`, { ctime: entered, mtime: entered, is_entry: 1, metadata });
    addRow(vault, "block_dates", { block: id, type, date_value: june(day) });
    // A block inside the appointment that isn't an entry; the `is-entry-eq` predicate has to keep
    // it out of the lists.
    addBlock("Bring the papers", { ctime: entered, mtime: entered, is_entry: 0, container: id });
  };
  // Mails and appointments are added apart and out of order, so the order of insertion can't pass
  // for that of the dates.
  for (const day of [1, 4, 7]) addMail(day);
  for (const day of [5, 2]) addAppointment(day);
  // Day -20 of June is 11 May, just outside the window.
  addMail(-20);
  const list = async (input: object) => {
    // Goes through the projection for models, so the local times are checked as a model sees them.
    const { structuredContent } = CITABLE_HITS.project(await query("query.filter", input), () => true)!;
    const { results } = structuredContent as { results: { title: string; date: string; edited?: string }[] };
    return results.map(({ title, date, edited }) => [title, date, ...(edited ? [edited] : [])].join(", "));
  };

  const isEntry = { type: "is-entry-eq", value: true };
  const inJune = filter(
    isEntry,
    { type: "dated-after", ts: new Date(2024, 5, 1).toISOString() },
    { type: "dated-before", ts: new Date(2024, 6, 1).toISOString() },
  );
  // Pages of three split the five entries of June into 1, 2, 4 and 5, 7, with an appointment in
  // each page.
  const inOrder = { ...inJune, sort: { field: "time", direction: "asc" }, limit: 3 };
  const first = ["Mail 1, 2024-06-01 14:30", "Appointment 2, 2024-06-02 14:30", "Mail 4, 2024-06-04 14:30"];
  expect(await list(inOrder)).toEqual(first);
  const rest = ["Appointment 5, 2024-06-05 14:30", "Mail 7, 2024-06-07 14:30"];
  expect(await list({ ...inOrder, offset: 3 })).toEqual(rest);
  // Without a `sort` the latest comes first, which is the same list turned round.
  expect(await list(inJune)).toEqual([...first, ...rest].reverse());
  // A question about changes is ordered by them, 28 April before 25 April, and each line ends with
  // the time of the change beside the entry's own date.
  expect(await list(filter(isEntry, { type: "edited-after", ts: "2024-01-01T00:00:00Z" }))).toEqual([
    "Appointment 2, 2024-06-02 14:30, 2024-04-28 09:30",
    "Appointment 5, 2024-06-05 14:30, 2024-04-25 09:30",
  ]);
});
