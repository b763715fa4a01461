/*
 * Checks the renaming of blocks from end to end: two small states are staged and paired, then read
 * back as what was renamed and what is gone. A state is a plain record from names to items, which
 * short makers build and blocksOf unfolds into blocks. The function pair() takes both states and
 * stages a new run for each call. Entries that are told apart by id, text, date or checksum come
 * first, then those whose name was taken by another. Chats, folders and calendars follow, and the
 * texts within one entry are mostly left for the end.
 */
import { hash } from "node:crypto";
import { expect, it } from "vitest";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { UnreadReport } from "../../framework/plugin-context.ts";
import { tempDbBlock } from "../../framework/testing/open-temp-database.ts";
import { stageRun } from "../testing/stage-context.ts";
import { pairRenamedBlocks } from "./pair-renamed-blocks.ts";

/**
 * What an item sets itself goes before what blocksOf assumes, which is an entry with its own name
 * as its content.
 */
interface Item extends Partial<PluginBlockOutput> {
  /** Each becomes a block below, named by its number. */
  readonly texts?: readonly string[];
  /**
   * Days since the epoch, for the time of creation. If left out it is 0, which the pairing takes
   * for an unknown date.
   */
  readonly day?: number;
}
/**
 * The key becomes the `source_uid`, and its place among the keys the `sequence`.
 */
type State = Readonly<Record<string, Item>>;

/**
 * Has 280 characters, more than the 200 from which a text is telling enough to be paired without a
 * date.
 */
const LONG = "A long story. ".repeat(20);
/**
 * Puts both where the queries look for them, at `$.entity.type` and `$.entity.properties`.
 */
const ofType = (type: string, properties = {}) => ({ entity: { type, properties } });
/**
 * Mails are paired by this id first. Where several share one, the same text decides, and after
 * that the same date.
 */
const mail = (message_id: string, ...texts: readonly string[]): Item => ({
  texts,
  metadata: ofType("Email", { message_id }),
});
/**
 * The number has a default, so two contacts share it unless a case gives another. `original` has
 * room for an id from the address book itself.
 */
const contact = (full_name: string, original = {}, number = "+49 170 1234567"): Item => ({
  content: full_name,
  metadata: { ...ofType("Contact", { full_name, phones: [{ number }] }), original },
});
/**
 * Has no texts of its own, so the checksum must speak for it. A case can add some to see which of
 * the two counts.
 */
const file = (hash: string): Item => ({ metadata: ofType("File", { hash }) });
/**
 * All have the same title and day, so just the address can tell one from another.
 */
const bookmark = (url: string): Item => ({ content: "Login", day: 1, metadata: ofType("Bookmark", { url }) });
/**
 * Is no entry, but as a boundary it still counts as a member of the folder that holds it.
 */
const folder = (container: string | null = null): Item => ({ is_entry: false, is_boundary: true, container });
const note = (text: string, container: string | null = null): Item => ({ texts: [text], container });
/**
 * As the type is that of a file, an id may be read from its name, which a plain note doesn't get.
 */
const markdown = (text: string): Item => ({ texts: [text], metadata: ofType("Document") });

/**
 * Unfolds each item into its own block and one for each text. An `a` with two texts gives `a`,
 * `a#0` and `a#1`, of which the last two have `a` as their container.
 */
function blocksOf(state: State) {
  return Object.entries(state).flatMap(([uid, { texts = [], day = 0, ...block }], sequence) => {
    // The texts get the same times as their entry. `mtime` is equal everywhere, so no case can
    // rest on it.
    const times = { ctime: new Date(day * 86_400_000), mtime: new Date(9) };
    // `block` comes last, so that an item can be something other than an entry or have other
    // content, as folders and bookmarks do.
    const own = { is_entry: true, content: uid, sequence, ...times, ...block };
    const parts = texts.map((content, index) =>
      tempDbBlock(`${uid}#${index}`, { content, container: uid, sequence: index, ...times }),
    );
    return [tempDbBlock(uid, own), ...parts];
  });
}

/**
 * Leaves out `previous_uid`, which has to be empty until the pairing fills it in.
 */
const COLUMNS = `
  source_uid, content, ctime, mtime, structure_type, is_entry, is_boundary, container, sequence, metadata,
  additional_dates`;

/** The old names of all that has another one now, each with the new one, and what is gone then. */
async function pair(before: State, now: State, unread: readonly UnreadReport[] = []) {
  const { context } = await stageRun();
  const { tempDb } = context;
  // The old state is staged in the same way as the new one and then copied, so that both are
  // stored alike.
  await tempDb.insertNewStateBlocksBatch(blocksOf(before));
  tempDb.run(`
    INSERT INTO previous_state (${COLUMNS}) SELECT ${COLUMNS} FROM new_state`);
  // Old blocks that stayed here would count as present now, and nothing could be gone.
  tempDb.run("DELETE FROM new_state");
  await tempDb.insertNewStateBlocksBatch(blocksOf(now));
  // Must come before the pairing, which decides by these reports what it may take for gone.
  for (const report of unread) tempDb.insertUnreadSync(report);
  pairRenamedBlocks(context);
  // A paired row has the new name in `source_uid` already, and its old one in `previous_uid`.
  const renamed = tempDb.all<{ previous_uid: string; source_uid: string }>(
    "SELECT previous_uid, source_uid FROM previous_state WHERE previous_uid IS NOT NULL ORDER BY previous_uid",
  );
  // Is read after the renaming, so what was paired with a new block isn't among them.
  const gone = tempDb.all<{ source_uid: string }>(
    "SELECT source_uid FROM previous_state EXCEPT SELECT source_uid FROM new_state",
  );
  return {
    renamed: Object.fromEntries(renamed.map(({ previous_uid, source_uid }) => [previous_uid, source_uid])),
    gone: gone.map(({ source_uid }) => source_uid),
  };
}

// The last column has the expected pairs of entries; an empty one means that none may be found.
// "Hi" is found again on the same day but not on another, whereas LONG is found on another day
// too. Of three mails with one id, `a` and `b` go by their texts to `e` and `d`, which leaves `c`
// and `f`, who share their day. Where `a` is still there with the id that `b` had, the new `c`
// must not be taken for `b`.
it.each<[what: string, before: State, now: State, pairs: Readonly<Record<string, string>>]>([
  ["the same id of its own", { a: mail("<1>", "Hello") }, { b: mail("<1>", "Hello!") }, { a: "b" }],
  ["another id", { a: { ...mail("<1>", LONG), day: 1 } }, { b: { ...mail("<2>", LONG), day: 1 } }, {}],
  [
    "several mails with the same id",
    { a: mail("<1>", "One"), b: mail("<1>", "Two"), c: { ...mail("<1>", "Old"), day: 1 } },
    { d: mail("<1>", "Two"), e: mail("<1>", "One"), f: { ...mail("<1>", "New"), day: 1 } },
    { a: "e", b: "d", c: "f" },
  ],
  [
    "an id that all mails of a program have",
    { a: mail("<1>", "One"), b: mail("<1>", "Two") },
    { a: mail("<1>", "One"), c: mail("<1>", "Three") },
    {},
  ],
  [
    "drafts that were all rewritten",
    { a: mail("<1>", "One"), b: mail("<1>", "Two") },
    { c: mail("<1>", "One more"), d: mail("<1>", "Two more") },
    { a: "c", b: "d" },
  ],
  [
    "mails without an id that say the same",
    { a: { ...mail("", LONG), day: 1 }, b: { ...mail("", "Hi"), day: 1 } },
    { c: { ...mail("", LONG), day: 2 }, d: { ...mail("", "Hi"), day: 2 } },
    { a: "c" },
  ],
  [
    "the same name in other signs",
    { "Caf\u00e9": note("A") },
    { "Cafe\u0301": note("B") },
    { Café: "Cafe\u0301" },
  ],
  [
    "the same long text, of another day",
    { a: { texts: [LONG], day: 1 } },
    { b: { texts: [LONG], day: 2 } },
    { a: "b" },
  ],
  [
    "the same short text and day",
    { a: { texts: ["Hi"], day: 1 } },
    { b: { texts: ["Hi"], day: 1 } },
    { a: "b" },
  ],
  [
    "the same short text, of another day",
    { a: { texts: ["Hi"], day: 1 } },
    { b: { texts: ["Hi"], day: 2 } },
    {},
  ],
  ["the same short text without a date", { a: note("Hi") }, { b: note("Hi") }, {}],
  [
    "the same short note in another folder",
    { "inbox/wifi.md": markdown("Rye 12") },
    { "home/wifi.md": markdown("Rye 12") },
    { "inbox/wifi.md": "home/wifi.md" },
  ],
  [
    "one of several short notes of a template",
    { "a/log.md": markdown("Log"), "b/log.md": markdown("Log") },
    { "b/log.md": markdown("Log"), "c/log.md": markdown("Log") },
    { "a/log.md": "c/log.md" },
  ],
  [
    "a page of Notion that was renamed and rewritten",
    {
      "Tea 0123456789abcdef0123456789abcdef.md": markdown("Black"),
      "Cup 1123456789abcdef0123456789abcdef.md": markdown("Round"),
    },
    {
      "Green 0123456789abcdef0123456789abcdef.md": markdown("Sencha"),
      "Mug 2123456789abcdef0123456789abcdef.md": markdown("Square"),
    },
    { "Tea 0123456789abcdef0123456789abcdef.md": "Green 0123456789abcdef0123456789abcdef.md" },
  ],
  [
    "a page whose number somebody took out of its name",
    { "Tea 0123456789abcdef0123456789abcdef.md": markdown(LONG) },
    { "Tea.md": markdown(LONG) },
    { "Tea 0123456789abcdef0123456789abcdef.md": "Tea.md" },
  ],
  ["the same text, but of another kind", { a: note(LONG) }, { b: mail("", LONG) }, {}],
  [
    "equal ones",
    { a: note(LONG), b: note(LONG) },
    { c: note(LONG), d: note(LONG), e: note(LONG) },
    { a: "c", b: "d" },
  ],
  ["empty files", { a: file(hash("sha256", "")) }, { b: file(hash("sha256", "")) }, {}],
  ["files of the same bytes", { a: file("12"), b: file("34") }, { c: file("34"), d: file("56") }, { b: "c" }],
  [
    "a file of the same bytes in which other texts are read now",
    { a: { ...file("12"), texts: [`com- pile ${LONG}`] }, b: { ...file("34"), texts: ["One"] } },
    { c: { ...file("12"), texts: [`compile ${LONG}`] }, d: { ...file("56"), texts: ["Two"] } },
    { a: "c" },
  ],
  [
    "files with the same few words",
    { "a/milk.md": { ...file("1"), texts: ["Milk"] }, "a/b.md": { ...file("2"), texts: ["Tea"], day: 1 } },
    { "b/list.md": { ...file("1"), texts: ["Milk"] }, "b/c.md": { ...file("2"), texts: ["Tea"], day: 1 } },
    { "a/b.md": "b/c.md" },
  ],
  ["bookmarks of one address", { a: bookmark("x"), b: bookmark("y") }, { c: bookmark("y") }, { b: "c" }],
  [
    "contacts of the same name and number",
    { a: contact("Ann") },
    { b: contact("Ann", {}, "0170/1234567") },
    { a: "b" },
  ],
  [
    "contacts who share only their name",
    { a: contact("Mum") },
    { b: contact("Mum", {}, "0171/1234567") },
    {},
  ],
  ["a name that two contacts bear", { a: contact("Ann") }, { b: contact("Ann"), c: contact("Ann") }, {}],
  [
    "a name that several contacts bear, of which one has the same details",
    { a: { ...contact("Ann"), texts: ["1"] }, b: { ...contact("Ann"), texts: ["2"] } },
    { c: { ...contact("Ann"), texts: ["2"] }, d: { ...contact("Ann"), texts: ["3"] } },
    { b: "c" },
  ],
  [
    "the same card with another id",
    { a: { ...contact("Ann", { uid: "1" }), texts: ["1"] } },
    { b: { ...contact("Ann", { uid: "2" }), texts: ["1"] } },
    { a: "b" },
  ],
  ["contacts with other ids", { a: contact("Ann", { uid: "1" }) }, { b: contact("Ann", { uid: "2" }) }, {}],
])("tells entries apart: %s", async (_, before, now, pairs) => {
  const { renamed } = await pair(before, now);
  // Texts have a `#` in their names and are left out, since these cases are about entries. The
  // comparison is exact, so one pair too many fails as well.
  expect(Object.fromEntries(Object.entries(renamed).filter(([uid]) => !uid.includes("#")))).toEqual(pairs);
});

/**
 * Has 420 characters, against 280 in LONG and 480 in THIRD. So no two of them are alike in size,
 * by which candidates are chosen first.
 */
const OTHER = "Quite another thing. ".repeat(20);
const THIRD = "Nothing like these two! ".repeat(20);

// A pair is expected where the whole text is under another name now, but none where one of two
// texts has stayed, or where a number went from one contact to another. `gone` has the names that
// are in use while their old entry is nowhere. In the chain, LONG goes from `a` to `b` and OTHER
// from `b` to `c`, so THIRD, which `c` had, is left without a place.
it.each<
  [what: string, before: State, now: State, pairs: Readonly<Record<string, string>>, gone?: readonly string[]]
>([
  ["its old name was taken by a new one", { a: note(LONG) }, { a: note(OTHER), b: note(LONG) }, { a: "b" }],
  [
    "the names of three were passed round",
    { a: note(LONG), b: note(OTHER), c: note(THIRD) },
    { a: note(THIRD), b: note(LONG), c: note(OTHER) },
    { a: "b", b: "c", c: "a" },
  ],
  [
    "each name was passed on to the next, and the last text is gone",
    { a: note(LONG), b: note(OTHER), c: note(THIRD) },
    { b: note(LONG), c: note(OTHER) },
    { a: "b", b: "c" },
    ["c"],
  ],
  [
    "a scanned file was given another name, and the next one its own",
    { a: file("12") },
    { a: file("34"), b: file("12") },
    { a: "b" },
  ],
  [
    "there is a copy of what it said before it was edited",
    { a: { texts: [LONG, OTHER] }, b: note(THIRD) },
    { a: { texts: [LONG, "New"] }, b: note(`${THIRD}!`), c: { texts: [LONG, OTHER] }, d: note(THIRD) },
    {},
  ],
  [
    "it is short",
    { a: markdown("Buy milk") },
    { a: markdown("Call Ann"), b: markdown("Buy milk") },
    { a: "b" },
  ],
  [
    "it is short, and took the name of the next one",
    { a: markdown("Buy milk"), b: markdown("Call Ann") },
    { b: markdown("Buy milk") },
    { a: "b" },
    ["b"],
  ],
  [
    "it was an unused note of a template",
    { a: markdown("To do"), b: markdown("To do") },
    { a: markdown("Call Ann"), b: markdown("To do"), c: markdown("To do") },
    {},
  ],
  [
    "the number of a contact is that of another now",
    { Ann: { ...contact("Ann"), texts: ["555"] } },
    { Ann: { ...contact("Ann"), texts: ["777"] }, Bob: { ...contact("Bob"), texts: ["555"] } },
    {},
  ],
  [
    "it comes from a file that wasn't read",
    { a: { ...note(LONG), metadata: { sourceFile: ["one", "two"] } } },
    {
      a: { ...note(OTHER), metadata: { sourceFile: "one" } },
      b: { ...note(LONG), metadata: { sourceFile: "one" } },
    },
    {},
  ],
])(
  "has an entry follow its text, if hardly any of that has stayed: %s",
  async (_, before, now, pairs, lost = []) => {
    const { renamed, gone } = await pair(before, now);
    // A pair of entries stands for its texts too: `{ a: "b" }` with one text expects `a` to become
    // `b` and `a#0` to become `b#0`. For this, the texts must have the same order under both
    // names.
    const names = Object.entries(pairs).flatMap(([old, name]) =>
      ["", ...(before[old]?.texts ?? []).map((_, index) => `#${index}`)].map((part) => [
        old + part,
        name + part,
      ]),
    );
    // Another entry bears the name now, so the old one is expected under a name of its own, with a
    // line break and "gone" at its end. The entry is taken to have exactly one text, `c#0` for
    // `c`.
    const freed = lost.flatMap((name) => [name, `${name}#0`]).map((name) => [name, `${name}\ngone`]);
    expect(renamed).toEqual(Object.fromEntries([...names, ...freed]));
    expect(gone).toEqual(freed.map(([, name]) => name));
  },
);

// SELECT_UNREAD starts at the entry and climbs from container to container, so a report on `work`
// holds `a` back just as one on `a` itself does.
it.each([{ uid: "a" }, { uid: "work" }, { rootsFrom: "" }])(
  "leaves an entry alone that may not have been read to its end: %o",
  async (unread) => {
    const before = { work: folder(), a: note(LONG, "work") };
    const now = { work: folder(), a: note(OTHER, "work"), b: note(LONG, "work") };
    expect((await pair(before, now, [unread])).renamed).toEqual({});
    // Without a report, the same two states do give the pair. So it was the report that prevented
    // it above.
    expect((await pair(before, now)).renamed).toMatchObject({ a: "b" });
  },
);

it("finds a chat again that got most of its messages, with new ones", async () => {
  // Messages are named by their day alone, whichever chat they are in, and so keep their names
  // when the chat gets another.
  const chat = (name: string, ...messages: readonly number[]) => ({
    [name]: { metadata: { ...ofType("Conversation"), original: { guid: name } } },
    ...Object.fromEntries(messages.map((day) => [`m${day}`, { container: name, is_entry: false, day }])),
  });
  const before = { ...chat("iMessage;1", 1, 2, 3), ...chat("SMS;1", 4), ...chat("iMessage;2", 5, 6) };
  // `any;1` has 3 of 3 messages from `iMessage;1` and 1 of 1 from `SMS;1`. Both are more than
  // half, so the larger number goes first, and nothing is left for `SMS;1`.
  const { renamed, gone } = await pair(before, { ...chat("any;1", 1, 2, 3, 4, 7), ...chat("any;2", 5, 6) });
  expect(renamed).toEqual({ "iMessage;1": "any;1", "iMessage;2": "any;2" });
  expect(gone).toEqual(["SMS;1"]);
});

it("finds a folder again by most of what lay in it, and there all files by their names", async () => {
  // The folder itself has three members: `sub`, `3.md` and `4.md`. Between the two states, the
  // text of `3.md` is all that differs besides the names.
  const inFolder = (name: string, text: string) => ({
    [name]: folder(),
    [`${name}/sub`]: folder(name),
    [`${name}/sub/1.md`]: note(LONG, `${name}/sub`),
    [`${name}/sub/2.md`]: note("Two", `${name}/sub`),
    [`${name}/3.md`]: note(text, name),
    [`${name}/4.md`]: note(`${LONG} 4`, name),
  });
  // Takes two rounds in pairFolders. In the first, `old` has only `4.md` to show, 1 of 3, but
  // `old/sub` is found by its notes. In the second, `sub` counts for `old` too, and 2 of 3 are
  // more than half. Then the reworded `3.md` can be found by its file name.
  const { renamed, gone } = await pair(inFolder("old", "Three"), inFolder("new", "Reworded"));
  const notes = ["/sub/1.md", "/sub/2.md", "/3.md", "/4.md"].flatMap((path) => [path, `${path}#0`]);
  expect(renamed).toEqual(
    Object.fromEntries(["", "/sub", ...notes].map((path) => [`old${path}`, `new${path}`])),
  );
  // So even the reworded text has a counterpart, as its entry was found.
  expect(gone).toEqual([]);
});

it("takes no folder for the one that holds it, though that has lost all files to it", async () => {
  const before = { all: folder(), a: note(LONG, "all"), b: note(OTHER, "all") };
  // Both notes of `all` are in `new` now, which would be enough for a pair. But `new` lies in
  // `all` itself, and FIND_FOLDERS refuses a new folder whose own folder is the old one.
  const now = { new: folder("all"), c: note(LONG, "new"), d: note(OTHER, "new") };
  const { renamed } = await pair(before, now);
  expect(renamed).toEqual({ a: "c", "a#0": "c#0", b: "d", "b#0": "d#0" });
});

it("finds a file again in a mail that was fetched anew, although it has another extension now", async () => {
  // The mails share their id and text, so they are paired first. The attachment is no entry, and
  // its content is the file name, in which the two differ.
  const withFile = (name: string, filename: string) => ({
    [name]: mail("<1>", "The plan"),
    [`${name}:attachment:0`]: { content: filename, container: name, is_entry: false },
  });
  const { renamed, gone } = await pair(withFile("a", "house.dwg.bin"), withFile("b", "house.dwg"));
  expect(renamed).toEqual({ a: "b", "a#0": "b#0", "a:attachment:0": "b:attachment:0" });
  expect(gone).toEqual([]);
});

it("finds appointments without an id again in a renamed calendar", async () => {
  const event = (container: string, uid?: string) => ({
    container,
    content: "",
    metadata: { ...ofType("Event"), original: { uid } },
  });
  // Two of three events have an id by which they are found. That is more than half, so the
  // calendar is the same one, and the third event, which has no id, can be looked for there.
  const calendar = (name: string) => ({
    [name]: { metadata: ofType("Archive") },
    [`${name}::1`]: event(name, "1"),
    [`${name}::2`]: event(name, "2"),
    [`${name}::event-3`]: event(name),
  });
  const { renamed } = await pair(calendar("work"), calendar("my-work"));
  // Names just the two that matter here, as the events with an id are renamed as well.
  expect(renamed).toMatchObject({ work: "my-work", "work::event-3": "my-work::event-3" });
});

it("knows a folder by most of its short notes, but not by a single one", async () => {
  // Each note has 48 characters and no date, too little to be paired by itself.
  const notes = (name: string, ...days: readonly number[]) =>
    Object.fromEntries(
      days.map((day) => [`${name}/${day}.md`, note(`What happened on day ${day}: `.repeat(2))]),
    );
  // Five of six notes are there again, and together they have 5 * 48 = 240 characters, more than
  // the 200 that a folder needs. The sixth has no counterpart and stays unpaired.
  const { renamed } = await pair(notes("old", 1, 2, 3, 4, 5, 6), notes("new", 1, 2, 3, 4, 5, 7));
  expect(Object.keys(renamed).filter((uid) => !uid.includes("#"))).toEqual(
    [1, 2, 3, 4, 5].map((day) => `old/${day}.md`),
  );
  // One of one is more than half as well, but its 48 characters are too few.
  expect((await pair(notes("old", 1), notes("new", 1))).renamed).toEqual({});
});

// The numbers are places in the old list and the new one. Equal texts are paired in their order:
// where "No" has moved up, the first "Yes" goes from 1 to 2 and the second from 3 to 4. A text
// that was reworded in its place keeps its name, so the last case has nothing to rename.
it.each<[what: string, now: readonly string[], places: Readonly<Record<string, string>>]>([
  ["some are new", ["New", "Reworded", "Yes", "No", "Yes", "End"], { 1: "2", 2: "3", 3: "4", 4: "5" }],
  ["one was moved", ["Heading", "No", "Yes", "End", "Yes"], { 1: "2", 2: "1", 3: "4", 4: "3" }],
  ["one was reworded", ["Heading", "Yes", "No", "Sure", "End"], {}],
])("pairs the texts of an entry by what they say, in their order: %s", async (_, now, places) => {
  const before = ["Heading", "Yes", "No", "Yes", "End"];
  const { renamed, gone } = await pair({ a: { texts: before } }, { a: { texts: now } });
  const names = Object.entries(renamed).map((pair) => pair.map((name) => name.replace("a#", "")));
  expect(Object.fromEntries(names)).toEqual(places);
  // Each of the new lists has five texts or more, so the names from `a#0` to `a#4` are all still
  // in use.
  expect(gone).toEqual([]);
});

it("keeps what is gone while a new file of the same name can't be read", async () => {
  const before = { "old/a.md": note("A"), "old/b.md": note("B") };
  // `old/a.md` and its text are not listed, as the report names a file that is called the same. No
  // report speaks for `old/b.md`, so that is gone.
  expect((await pair(before, { x: note("X") }, [{ uid: "new/a.md" }])).gone).toEqual([
    "old/b.md",
    "old/b.md#0",
  ]);
});

it("finds a text again that was reworded or misread where it stands, among new ones, but none that was moved as well", async () => {
  // Hides the maker of the same name above. Here a text is also the name of its block, so the
  // result shows which text became which.
  const note = (...texts: readonly string[]) => ({
    note: {},
    ...Object.fromEntries(
      texts.map((content, sequence) => [content, { container: "note", is_entry: false, content, sequence }]),
    ),
  });
  const before = note(
    "Flat",
    "The rent is 900 euros a month",
    "Gr\uFFFD\uFFFDe aus K\uFFFDln",
    "Ann lives next door",
    "End",
    "The roof is red",
  );
  // The roof was below "End" and is above it now, so it was moved as well as reworded. Bob stands
  // where Ann stood, but the two texts have hardly anything in common.
  const now = note(
    "Flat",
    "New",
    "The rent is 950 euros a month",
    "Grüße aus Köln",
    "Bob calls on Monday",
    "The roof is green",
    "End",
  );
  // In the misread text, each replacement character stands for one lost letter, and all the others
  // still agree. "Flat" and "End" are not listed, because their names are the same in both states.
  expect(await pair(before, now)).toEqual({
    renamed: {
      "The rent is 900 euros a month": "The rent is 950 euros a month",
      "Gr\uFFFD\uFFFDe aus K\uFFFDln": "Grüße aus Köln",
    },
    gone: ["Ann lives next door", "The roof is red"],
  });
});
