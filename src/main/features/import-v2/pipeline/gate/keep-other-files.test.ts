import { renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { extractReprocessSource } from "../../orchestration/reprocess/extract-reprocess-source.ts";
import { resolveReprocessSource } from "../../orchestration/reprocess/resolve-reprocess-source.ts";
import { eventDataDir } from "../../packages/event-folders.ts";
import { writeEnex } from "../../plugins/evernote/testing/write-enex.ts";
import { createTestVault, importInThread, type TestVault } from "../testing/import-worker-run.ts";

let vault: TestVault;
let folder: string;
beforeEach(async () => {
  vault = await createTestVault();
  folder = join(vault.folder, "exports");
});

const calendar = (...titles: readonly string[]) =>
  ["BEGIN:VCALENDAR", ...titles.map(appointment), "END:VCALENDAR"].join("\r\n");
const appointment = (title: string) =>
  `BEGIN:VEVENT\r\nUID:${title}\r\nSUMMARY:${title}\r\nDTSTART:20240101T090000Z\r\nEND:VEVENT`;

const card = (name: string) => `BEGIN:VCARD\r\nFN:${name}\r\nEND:VCARD\r\n`;

const notebook = (...titles: readonly string[]) => writeEnex(titles.map((title) => ({ title })));

async function importFiles(kind: string, names: readonly string[], datastoreId?: string) {
  const [path, ...others] = names.map((name) => join(folder, name));
  const chosen = others.length > 0 ? [path!, ...others] : path!;
  const { datastoreGuid, statistics } = await importInThread(vault, kind, chosen, datastoreId, {
    hasCopies: kind === "evernote",
  });
  return { datastoreId: datastoreGuid!, kept: statistics.missingParts?.names };
}

/** The titles of all entries, and from which files they came as far as that is known. */
function entries(): Readonly<Record<string, unknown>> {
  const rows = vault.client.db.all<{ content: string; file: string | null }>(
    "SELECT content, metadata -> '$.sourceFile' AS file FROM block WHERE is_entry",
  );
  return Object.fromEntries(rows.map(({ content, file }) => [content, JSON.parse(file ?? "null")]));
}

const appointments = () =>
  vault.client.db.all(
    `SELECT calendar.content AS calendar, group_concat(event.content, ' ' ORDER BY event.sequence) AS events
     FROM block AS event JOIN block AS calendar ON calendar._id = event.container GROUP BY 1 ORDER BY 1`,
  );

/** Earlier versions noted neither the files of entries nor those of sources. */
function forgetFiles(): void {
  vault.client.db.run("DELETE FROM datastore_metadata");
  vault.client.db.run("UPDATE block SET metadata = json_remove(metadata, '$.sourceFile')");
}

describe("an update from one of two notebooks", () => {
  const TRAVEL = "Travel.enex";
  const RECIPES = "Recipes.enex";
  const importBoth = () => {
    writeFiles(folder, { [TRAVEL]: notebook("Rome", "Oslo"), [RECIPES]: notebook("Soup", "Cake") });
    return importFiles("evernote", [TRAVEL, RECIPES]);
  };

  it.each([
    { name: "of the same name", file: TRAVEL, titles: ["Rome", "Bern"], known: TRAVEL },
    { name: "that a browser has numbered", file: "Travel (1).enex", titles: ["Rome"], known: TRAVEL },
    { name: "of another name with half of its notes", file: "New.enex", titles: ["Rome"], known: TRAVEL },
    { name: "of another name and content", file: "New.enex", titles: ["Bern"], known: "New.enex" },
    {
      name: "of the same name and other content",
      file: TRAVEL,
      titles: ["Bern"],
      known: expect.stringMatching(/^Travel-\w{8}\.enex$/),
    },
  ])("keeps the other one: a file $name", async ({ file, titles, known }) => {
    const stay = known === TRAVEL ? [] : ["Rome", "Oslo"];
    const { datastoreId } = await importBoth();
    writeFiles(folder, { [file]: notebook(...titles) });
    const { kept } = await importFiles("evernote", [file], datastoreId);
    expect(kept).toEqual([...(stay.length > 0 ? ["Travel"] : []), "Recipes"]);
    const ofFile = (names: readonly string[], name: unknown) => names.map((each) => [each, name]);
    expect(entries()).toEqual(
      Object.fromEntries([
        ...ofFile(titles, known),
        ...ofFile(stay, TRAVEL),
        ...ofFile(["Soup", "Cake"], RECIPES),
      ]),
    );
  });

  it("keeps it too when the source is read anew from the copy of that update", async () => {
    const { datastoreId } = await importBoth();
    writeFiles(folder, { [TRAVEL]: notebook("Rome") });
    await importFiles("evernote", [TRAVEL], datastoreId);
    const { db } = vault.client;
    const resolution = await resolveReprocessSource(db, vault.folder, datastoreId);
    if (!resolution.ok) throw new Error(resolution.error.message);
    const { importSource } = extractReprocessSource({
      source: resolution.source,
      temporaryRoot: vault.folder,
    });
    const paths = importSource.type === "files" ? importSource.files.map(({ path }) => path) : [];
    const { statistics } = await importInThread(vault, "evernote", paths, datastoreId);
    expect(statistics).toMatchObject({
      missingParts: { names: ["Recipes"] },
      activity: { blocksDeleted: 0 },
    });
    expect(entries()).toEqual({ Rome: TRAVEL, Soup: RECIPES, Cake: RECIPES });
  });

  it("keeps what is left of one whose notes have gone to several others", async () => {
    const names = [TRAVEL, RECIPES, "Old.enex"];
    const moved = { [TRAVEL]: notebook("Rome"), [RECIPES]: notebook("Soup") };
    writeFiles(folder, { ...moved, "Old.enex": notebook("Oslo", "Cake", "Diary", "Poem") });
    const { datastoreId } = await importFiles("evernote", names);
    writeFiles(folder, { [TRAVEL]: notebook("Rome", "Oslo"), [RECIPES]: notebook("Soup", "Cake") });
    expect((await importFiles("evernote", [TRAVEL, RECIPES], datastoreId)).kept).toEqual(["Old"]);
    expect(Object.keys(entries())).toContain("Diary");
  });

  it("knows each of two that have one name, however often they are updated in turn", async () => {
    const mine = "mine/Notes.enex";
    const yours = "yours/Notes.enex";
    writeFiles(folder, { [mine]: notebook("Rome", "Oslo"), [yours]: notebook("Soup", "Cake") });
    const { datastoreId } = await importFiles("evernote", [mine, yours]);
    const first = entries();
    writeFiles(folder, { [mine]: notebook("Rome", "Bern") });
    for (const name of [mine, yours, mine]) {
      expect((await importFiles("evernote", [name], datastoreId)).kept).toHaveLength(1);
      const { Rome, Soup, Cake } = first;
      expect(entries()).toEqual({ Rome, Bern: Rome, Soup, Cake });
    }
  });

  it("knows the one that a browser had numbered, also when it has the name of the other one now", async () => {
    writeFiles(folder, {
      "Notes.enex": notebook("Rome", "Oslo"),
      "Notes (1).enex": notebook("Soup", "Cake"),
    });
    const { datastoreId } = await importFiles("evernote", ["Notes.enex", "Notes (1).enex"]);
    const first = entries();
    writeFiles(folder, { "Notes.enex": notebook("Soup", "Cake") });
    expect((await importFiles("evernote", ["Notes.enex"], datastoreId)).kept).toEqual(["Notes"]);
    expect(entries()).toEqual(first);
  });

  it("tells a note from its copy in the other one", async () => {
    const copy = (text: string) => writeEnex([{ title: "Plan", body: text }]);
    writeFiles(folder, { [TRAVEL]: copy("By train"), [RECIPES]: copy("By hand") });
    const { datastoreId } = await importFiles("evernote", [TRAVEL, RECIPES]);
    writeFiles(folder, { [RECIPES]: copy("By hand, twice") });
    await importFiles("evernote", [RECIPES], datastoreId);
    const texts = vault.client.db.all<{ content: string }>(
      "SELECT content FROM block WHERE NOT is_entry ORDER BY content",
    );
    expect(texts.map(({ content }) => content.replace(/<[^>]+>/g, ""))).toEqual([
      "By hand, twice",
      "By train",
    ]);
  });

  it("finds out from the copy of the source what an older vault doesn't know", async () => {
    const { datastoreId } = await importBoth();
    forgetFiles();
    writeFiles(folder, { [TRAVEL]: notebook("Rome") });
    // Oslo could have been a recipe.
    const recipes = { Oslo: RECIPES, Soup: RECIPES, Cake: RECIPES };
    for (const _ of ["the first update", "a second one"]) {
      expect((await importFiles("evernote", [TRAVEL], datastoreId)).kept).toEqual(["Recipes"]);
      expect(entries()).toEqual({ Rome: TRAVEL, ...recipes });
    }
    writeFiles(folder, { [RECIPES]: notebook("Soup") });
    expect((await importFiles("evernote", [RECIPES], datastoreId)).kept).toEqual(["Travel"]);
    expect(entries()).toEqual({ Rome: TRAVEL, Soup: RECIPES });
  });

  it("keeps what an older vault has when there is no copy", async () => {
    const { datastoreId } = await importBoth();
    forgetFiles();
    rmSync(eventDataDir(join(vault.folder, "datastores", datastoreId), 1), { recursive: true });
    writeFiles(folder, { [TRAVEL]: notebook("Rome") });
    for (const _ of ["the first update", "a second one"]) {
      const { kept } = await importFiles("evernote", [TRAVEL], datastoreId);
      expect(kept).toEqual(["Oslo", "Soup", "Cake"]);
    }
    expect(entries()).toEqual({ Rome: TRAVEL, Oslo: [], Soup: [], Cake: [] });
  });
});

it("knows the appointments of an older vault by their calendar", async () => {
  writeFiles(folder, {
    "Work.ics": calendar("Talk", "Trip"),
    "Home.ics": calendar("Gym"),
    "Club.ics": calendar("Match"),
  });
  const { datastoreId } = await importFiles("ics-calendar", ["Work.ics", "Home.ics", "Club.ics"]);
  forgetFiles();
  writeFiles(folder, { "Work.ics": calendar("Talk") });
  const { kept } = await importFiles("ics-calendar", ["Work.ics", "Home.ics"], datastoreId);
  expect(kept).toEqual(["Club"]);
  expect(Object.keys(entries()).sort()).toEqual(["Club", "Gym", "Home", "Match", "Talk", "Work"]);
});

it.each([
  { kind: "ics-calendar", ending: "ics", write: calendar },
  { kind: "vcf-contacts", ending: "vcf", write: (...names: readonly string[]) => names.map(card).join("") },
])("knows the renamed files of an older vault again: $kind", async ({ kind, ending, write }) => {
  const work = `Work.${ending}`;
  const home = `Home.${ending}`;
  writeFiles(folder, {
    [work]: write("Ann", "Bob", "Cid"),
    [home]: write("Dan", "Eve"),
    [`Club.${ending}`]: write("Fay"),
  });
  const { datastoreId } = await importFiles(kind, [work, home, `Club.${ending}`]);
  forgetFiles();
  writeFiles(folder, { [`My ${work}`]: write("Ann", "Bob"), [`My ${home}`]: write("Dan", "Eve") });
  for (const _ of ["the first update", "a second one"]) {
    const { kept } = await importFiles(kind, [`My ${work}`, `My ${home}`], datastoreId);
    expect(kept).toEqual(["Club"]);
    expect(entries()).toMatchObject({ Ann: work, Fay: `Club.${ending}` });
    expect(entries()).not.toHaveProperty("Cid");
  }
});

it("updates the contacts of one address book, though another one has people of the same names", async () => {
  const cardWith = (name: string, phone: string) => card(`${name}\r\nTEL:${phone}`);
  writeFiles(folder, {
    "Home.vcf": cardWith("Dan", "1"),
    "Work.vcf": cardWith("Dan", "2") + cardWith("Eve", "3"),
  });
  const { datastoreId } = await importFiles("vcf-contacts", ["Home.vcf", "Work.vcf"]);
  const blocks = () =>
    vault.client.db.all("SELECT _id, content FROM block WHERE is_entry OR container IS NULL ORDER BY _id");
  const before = blocks();
  writeFiles(folder, { "Work.vcf": cardWith("Dan", "4") + cardWith("Eve", "3") });
  expect((await importFiles("vcf-contacts", ["Work.vcf"], datastoreId)).kept).toEqual(["Home"]);
  expect(blocks()).toEqual(before);
});

it.each(["notes of each contact", "doesn't know"])(
  "keeps one address book of a folder that is updated from the other one alone: the vault %s its file",
  async (what) => {
    const people = (start: string, count: number) => Array.from({ length: count }, (_, n) => `${start}${n}`);
    const write = (name: string, names: readonly string[]) =>
      writeFiles(folder, { [`Books/${name}`]: names.map(card).join("") });
    write("Main.vcf", people("Ann", 8));
    write("Club.vcf", people("Bob", 3));
    const books = join(folder, "Books");
    const { datastoreGuid } = await importInThread(vault, "vcf-contacts", books);
    const forget = () => {
      if (what !== "doesn't know") return;
      forgetFiles();
      vault.client.db.run(
        "UPDATE block SET metadata = json_set(metadata, '$.sourceFile', 'Books') WHERE is_entry",
      );
    };
    forget();
    write("Main.vcf", people("Ann", 7));
    const { kept } = await importFiles("vcf-contacts", ["Books/Main.vcf"], datastoreGuid);
    expect(kept).toEqual(["Club"]);
    forget();
    rmSync(join(books, "Club.vcf"));
    const { statistics } = await importInThread(vault, "vcf-contacts", books, datastoreGuid);
    expect(statistics.missingParts?.names).toEqual(["Club"]);
    expect(Object.keys(entries()).sort()).toEqual([...people("Ann", 7), ...people("Bob", 3)]);
  },
);

it("removes a mail when none of the mailboxes that held it has it any more", async () => {
  const mailbox = (...titles: readonly string[]) => titles.map(mail).join("");
  const mail = (title: string) =>
    `From a@x.org Mon Jan 01 09:00:00 2024\nMessage-ID: <${title}@x.org>\nSubject: ${title}\n\nText\n\n`;
  const INBOX = "Inbox.mbox";
  const STARRED = "Starred.mbox";
  writeFiles(folder, { [INBOX]: mailbox("Tax", "Trip", "Talk", "Test", "Tea") });
  const { datastoreId } = await importFiles("mbox", [INBOX]);
  const update = async (name: string, ...titles: readonly string[]) => {
    writeFiles(folder, { [name]: mailbox(...titles) });
    await importFiles("mbox", [name], datastoreId);
    return entries();
  };
  expect(await update(STARRED, "Tax", "Trip")).toMatchObject({ Tax: [INBOX, STARRED], Tea: INBOX });
  expect(await update(STARRED, "Trip")).toMatchObject({ Tax: INBOX, Trip: [INBOX, STARRED] });
  expect(await update(INBOX, "Talk", "Test", "Tea")).toMatchObject({ Trip: STARRED });
  await update(STARRED, "Trip", "Tip");
  expect(Object.keys(await update(STARRED, "Tip")).sort()).toEqual(["Talk", "Tea", "Test", "Tip"]);
});

it("keeps chosen documents that are not chosen again, but none that has left its folder", async () => {
  writeFiles(folder, { "a.md": "One", "b.md": "Two", "notes/c.md": "Three", "notes/d.md": "Four" });
  const { datastoreId } = await importFiles("markdown", ["a.md", "b.md"]);
  expect((await importFiles("markdown", ["a.md"], datastoreId)).kept).toEqual(["b"]);

  const notes = join(folder, "notes");
  const { datastoreGuid } = await importInThread(vault, "markdown", notes);
  rmSync(join(notes, "d.md"));
  const { statistics } = await importInThread(vault, "markdown", notes, datastoreGuid);
  expect(statistics).not.toHaveProperty("missingParts");
  expect(Object.keys(entries()).sort()).toEqual(["a", "b", "c"]);

  writeFiles(folder, { "others/e.md": "Five" });
  await importFiles("markdown", ["others"], datastoreGuid);
  expect((await importFiles("markdown", ["notes"], datastoreGuid)).kept).toEqual(["others"]);
});

it.each(["markdown", "filesystem"])(
  "knows what is left of a folder that was moved, and keeps the rest: %s",
  async (kind) => {
    const names = ["b", "c", "d", "e", "f", "g"].map((name) => `${name}.md`);
    const notes = names.map((name) => [`notes/${name}`, `All of ${name}`]);
    writeFiles(folder, {
      "notes/a.md": "One\n\nTwo",
      "others/a.md": "Six\n\nTen",
      ...Object.fromEntries(notes),
    });
    const { datastoreId } = await importFiles(kind, ["notes"]);
    const ids = () => vault.client.db.all("SELECT _id FROM block WHERE is_entry ORDER BY _id");
    const [first, ...rest] = ids();
    renameSync(join(folder, "notes"), join(folder, "moved"));
    await importFiles(kind, ["others"], datastoreId);
    expect(ids()).toEqual([first, ...rest, expect.anything()]);
    for (const name of names.slice(2)) rmSync(join(folder, "moved", name));
    writeFiles(folder, { "moved/a.md": "One" });
    const before = ids();
    await importFiles(kind, ["moved"], datastoreId);
    expect(ids()).toEqual(before);
    expect(vault.client.db.all("SELECT 1 FROM block WHERE content = 'Two'")).toEqual([]);
  },
);

it.each([
  ["knows", ["Party"]],
  ["knows", ["Gym"]],
  ["doesn't know", ["Party"]],
  ["doesn't know", ["Gym"]],
])("leaves an invitation in the calendar of another file: the vault %s files, %s", async (what, before) => {
  writeFiles(folder, {
    "Home.ics": calendar("Party", "Tea", "Tax"),
    "Work.ics": calendar("Talk", ...before),
  });
  const { datastoreId } = await importFiles("ics-calendar", ["Home.ics", "Work.ics"]);
  if (what !== "knows") forgetFiles();
  writeFiles(folder, { "Work.ics": calendar("Talk", "Party") });
  await importFiles("ics-calendar", ["Work.ics"], datastoreId);
  expect(appointments()).toEqual([
    { calendar: "Home", events: "Party Tea Tax" },
    { calendar: "Work", events: "Talk Party" },
  ]);
});

it("keeps what lay behind the point at which a calendar breaks off, whatever its file is called now", async () => {
  writeFiles(folder, { "work.ics": calendar("Plan", "Talk", "Lunch", "Party") });
  const { datastoreId } = await importFiles("ics-calendar", ["work.ics"]);
  const [whole] = appointments();
  for (const name of ["work (1).ics", "work.ics"]) {
    const text = calendar("Plan", "Talk", "Lunch");
    writeFiles(folder, { [name]: text.slice(0, text.indexOf("SUMMARY:Lunch")) });
    await importFiles("ics-calendar", [name], datastoreId);
    expect(appointments()).toEqual([{ ...(whole as object), calendar: expect.any(String) }]);
  }
});

it.each([
  ["with", /$^/],
  ["without", /UID:.*\r\n/g],
])(
  "takes a calendar from elsewhere for another one, though both are called the same and begin on one day: %s ids",
  async (_, left) => {
    const write = (...titles: readonly string[]) => calendar(...titles).replace(left, "");
    const mine = "mine/calendar.ics";
    const yours = "yours/calendar.ics";
    writeFiles(folder, { [mine]: write("Gym", "Talk", "Trip"), [yours]: write("Party", "Tea", "Tax") });
    const { datastoreId } = await importFiles("ics-calendar", [mine]);
    await importFiles("ics-calendar", [yours], datastoreId);
    writeFiles(folder, { [mine]: write("Gym", "Talk"), [yours]: write("Party", "Tea") });
    for (const name of [yours, mine]) await importFiles("ics-calendar", [name], datastoreId);
    const calendars = vault.client.db.all<{ events: string }>(
      "SELECT group_concat(content, ' ' ORDER BY sequence) AS events FROM block WHERE container > 0 GROUP BY container",
    );
    expect(calendars.map(({ events }) => events)).toEqual(["Gym Talk", "Party Tea"]);
  },
);

it("takes a calendar for another one when nothing of the earlier one is in it, though its file lies at the same place", async () => {
  const download = async (text: string, datastoreId?: string) => {
    writeFiles(folder, { "basic.ics": text });
    return importFiles("ics-calendar", ["basic.ics"], datastoreId);
  };
  const calendars = () =>
    vault.client.db
      .all<{ events: string }>(
        "SELECT group_concat(content, ' ' ORDER BY sequence) AS events FROM block WHERE container > 0 GROUP BY container",
      )
      .map(({ events }) => events);
  const { datastoreId } = await download(calendar("Gym", "Talk", "Trip"));
  expect((await download(calendar("Party", "Tea", "Tax"), datastoreId)).kept).toEqual(["basic"]);
  await download(calendar("Party", "Tea"), datastoreId);
  // An invitation that the other one has as well.
  await download(calendar("Gym", "Talk", "Party"), datastoreId);
  expect(calendars()).toEqual(["Gym Talk Party", "Party Tea"]);
  // Some programs give all events other ids in each file.
  await download(calendar("Gym", "Talk").replaceAll("UID:", "UID:new-"), datastoreId);
  expect(calendars()).toEqual(["Gym Talk", "Party Tea"]);
});

it("empties only the calendar whose own file has changed, though another one is called the same", async () => {
  const mine = "mine/calendar.ics";
  const yours = "yours/calendar.ics";
  writeFiles(folder, { [mine]: calendar("Gym", "Talk"), [yours]: calendar() });
  const { datastoreId } = await importFiles("ics-calendar", [mine]);
  const titles = () => Object.keys(entries()).filter((title) => !title.startsWith("calendar"));
  for (const events of [[], ["Party", "Tea"], ["Tea", "Tax"], []]) {
    writeFiles(folder, { [yours]: calendar(...events) });
    await importFiles("ics-calendar", [yours], datastoreId);
    expect(titles()).toEqual(["Gym", "Talk", ...events]);
  }
});

it("removes an appointment from one of two calendars whose files have one name", async () => {
  const mine = "mine/calendar.ics";
  const yours = "yours/calendar.ics";
  writeFiles(folder, { [mine]: calendar("Gym", "Talk", "Trip"), [yours]: calendar("Party", "Tea", "Tax") });
  const { datastoreId } = await importFiles("ics-calendar", [mine, yours]);
  writeFiles(folder, { [mine]: calendar("Gym", "Talk"), [yours]: calendar("Party", "Tea") });
  for (const name of [mine, yours, mine]) await importFiles("ics-calendar", [name], datastoreId);
  const titles = Object.keys(entries()).filter((title) => !title.startsWith("calendar"));
  expect(titles.sort()).toEqual(["Gym", "Party", "Talk", "Tea"]);
});

it("has an invitation in each of two calendars that were always imported alone", async () => {
  writeFiles(folder, { "Home.ics": calendar("Party", "Tea", "Tax"), "Work.ics": calendar("Party", "Talk") });
  const { datastoreId } = await importFiles("ics-calendar", ["Home.ics"]);
  for (const name of ["Work.ics", "Home.ics"]) {
    await importFiles("ics-calendar", [name], datastoreId);
    expect(appointments()).toEqual([
      { calendar: "Home", events: "Party Tea Tax" },
      { calendar: "Work", events: "Party Talk" },
    ]);
  }
});

it("keeps a contact for as long as one of its files has it, whichever were chosen together", async () => {
  const all = "All.vcf";
  const friends = "Friends.vcf";
  const cards = (...names: readonly string[]) => names.map(card).join("");
  writeFiles(folder, { [all]: cards("Ann", "Bob", "Cid", "Dan"), [friends]: cards("Ann", "Bob") });
  const { datastoreId } = await importFiles("vcf-contacts", [all, friends]);
  expect(entries()).toMatchObject({ Ann: [all, friends], Cid: all });

  writeFiles(folder, { [friends]: cards("Ann", "Eve") });
  await importFiles("vcf-contacts", [friends], datastoreId);
  expect(entries()).toEqual({ Ann: [all, friends], Bob: all, Cid: all, Dan: all, Eve: friends });

  writeFiles(folder, { [all]: cards("Cid", "Dan", "Eve") });
  await importFiles("vcf-contacts", [all], datastoreId);
  expect(entries()).toEqual({ Ann: friends, Cid: all, Dan: all, Eve: [all, friends] });
});

it("has a note of its own for a copy that says something else, and none for one that says the same", async () => {
  const travel = "Travel.enex";
  const work = "Work.enex";
  const notes = (...texts: readonly string[]) =>
    writeEnex(texts.map((text, index) => ({ title: `List ${index}`, body: text })));
  const texts = () =>
    vault.client.db
      .all<{ content: string }>("SELECT content FROM block WHERE NOT is_entry ORDER BY content")
      .map(({ content }) => content.replace(/<.*?>/g, ""));
  writeFiles(folder, { [travel]: notes("Tent", "Map", "Rope") });
  const { datastoreId } = await importFiles("evernote", [travel]);
  writeFiles(folder, { [work]: notes("Laptop", "Map") });
  for (const names of [[work], [travel], [travel, work], [work]]) {
    await importFiles("evernote", names, datastoreId);
    expect(texts()).toEqual(["Laptop", "Map", "Rope", "Tent"]);
  }
});
