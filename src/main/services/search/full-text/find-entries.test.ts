import { sql } from "kysely";
import { describe, expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { findTexts, type TextSearch } from "./find-texts.ts";
import { selectFoundEntries } from "./select-found-entries.ts";

const PAGE = { limit: 100, offset: 0 };
const JUNE = Date.UTC(2024, 5, 1);
const DAY_MS = 24 * 60 * 60 * 1000;

interface Passage {
  readonly text: string;
  readonly time?: number;
  readonly datastore?: number;
}

function createVault(): QueryConnection {
  const vault = tempVault();
  addRow(vault, "datasource", { _id: 1 });
  for (const _id of [1, 2]) addRow(vault, "datastore", { _id, datasource: 1 });
  return vault;
}

/** Adds a mail, chat or note with its passages below it. */
function addEntry(
  vault: QueryConnection,
  title: string,
  passages: readonly (string | Passage)[],
  time = JUNE,
): void {
  const add = (values: object) =>
    addRow(vault, "block", { datastore: 1, ctime: time, container: null, metadata: null, ...values });
  const entry = add({ content: title, is_entry: 1 });
  for (const passage of passages) {
    const {
      text,
      time: ownTime = 0,
      datastore = 1,
    } = typeof passage === "string" ? { text: passage } : passage;
    add({ content: text, ctime: ownTime, container: entry, datastore });
  }
}

function find(
  vault: QueryConnection,
  query: string,
  search: Partial<TextSearch> = {},
  page = PAGE,
): string[] {
  const { ranked } = findTexts(vault, { query, scope: undefined, ...search }, [], page);
  return ranked.map(
    ({ _id }) => vault.get<{ content: string }>("SELECT content FROM block WHERE _id = ?", _id)!.content,
  );
}

describe("a search for words that stand in several passages", () => {
  it.each([
    ["lisbon door code", ["The door code is 4711", "Lisbon flat"]],
    ['lisbon "door code"', ["The door code is 4711", "Lisbon flat"]],
    ["lisbon 4711 hi", ["Lisbon flat", "Hi Ada", "The door code is 4711"]],
    ["lisbon OR 4711 NOT door", ["Lisbon flat"]],
    ["lisbon NOT door", ["Lisbon flat"]],
    ["lisbon door AND nowhere", []],
    ['"code door" lisbon', []],
  ])("finds %s", (query, texts) => {
    const vault = createVault();
    addEntry(vault, "Lisbon flat", ["Hi Ada", "See you there", "The door code is 4711"]);
    addEntry(vault, "Madrid", ["The door is open", "Its code is unknown"]);
    // What is common is looked for in the texts of entries with the other words.
    for (let index = 0; index < 100; index += 1) addEntry(vault, `The code of door ${index}`, []);
    expect(find(vault, query).toSorted()).toEqual(texts.toSorted());
  });

  it("puts passages with all words first, then what was written closest together, then the newest", () => {
    const vault = createVault();
    const later = (days: number) => JUNE + days * DAY_MS;
    addEntry(
      vault,
      "Chat",
      [
        { text: "Honey", time: JUNE },
        { text: "Milk", time: later(900) },
      ],
      later(900),
    );
    addEntry(vault, "Honey, old", ["Milk, old"], later(1));
    addEntry(vault, "Honey, new", ["Milk, new"], later(2));
    addEntry(vault, "Letter", ["Milk and honey"], later(-900));
    expect(find(vault, "honey milk")).toEqual([
      "Milk and honey",
      "Honey, new",
      "Milk, new",
      "Honey, old",
      "Milk, old",
      "Honey",
      "Milk",
    ]);
  });

  it("takes a title for part of whatever stands below it, whenever that was written", () => {
    const vault = createVault();
    const later = (days: number) => JUNE + days * DAY_MS;
    const said = (text: string, days: number) => ({ text, time: later(days) });
    addEntry(vault, "Anna", [said("Cinema?", 900), said("Cinema!", 2000), said("Bread", 2001)]);
    addEntry(vault, "Without a date: Anna", [said("The cinema", 1000)], 0);
    addEntry(vault, "Chat", [said("Anna was here", 2000), said("A cinema", 2002)]);
    expect(find(vault, "anna cinema")).toEqual([
      "Anna",
      "Cinema!",
      "Without a date: Anna",
      "The cinema",
      "Anna was here",
      "A cinema",
      "Cinema?",
    ]);
    addEntry(vault, "Bea", [said("Opera? Bea", 900), said("The opera, yes", 901), said("Bea", 902)]);
    addEntry(vault, "Bea’s opera", ["The opera"]);
    expect(find(vault, "bea opera").toSorted()).toEqual(["Bea’s opera", "Opera? Bea", "The opera, yes"]);
  });

  it("finds what was written in a time together with its title, which may be older", () => {
    const vault = createVault();
    const inJune = (text: string) => ({ text, time: JUNE + DAY_MS });
    const inJanuary = JUNE - 150 * DAY_MS;
    const early = (text: string) => ({ text, time: inJanuary });
    addEntry(
      vault,
      "Verandah renovation",
      [early("Which tiles?"), inJune("Tiles have come"), inJune("Rain")],
      inJanuary,
    );
    addEntry(vault, "The verandah’s tiles", [inJune("Grout"), early("Tiles")], inJanuary);
    addEntry(vault, "Our verandah", [early("Tiles"), inJune("A verandah needs a roof")], inJanuary);
    const search = { isInTime: sql<never>`block.ctime >= ${JUNE}` };
    expect(find(vault, "verandah tiles", search)).toEqual(["Tiles have come"]);
    expect(find(vault, "verandah tiles grout", search)).toEqual(["Grout"]);
    expect(find(vault, "verandah’s grout nowhere", { ...search, finds: "near" })).toEqual(["Grout"]);
    expect(find(vault, "renovation verandah", search)).toEqual([]);
    expect(find(vault, "our verandah", search)).toEqual(["A verandah needs a roof"]);
  });

  it("counts and pages through passages and entries as one list, also where they are sorted", () => {
    const vault = createVault();
    for (let index = 0; index < 5; index += 1) {
      addEntry(vault, `Honey ${index}`, [`Milk ${index}`, "Bread"], JUNE + index);
      addEntry(vault, `Milk and honey ${index}`, ["Bread"], JUNE + index);
    }
    const search = { query: "honey milk", scope: undefined, countsAll: true };
    for (const sorts of [[], [{ field: "createdTime", direction: "desc" }] as const]) {
      const pages = [0, 4, 8, 12, 16].map((offset) => findTexts(vault, search, sorts, { limit: 4, offset }));
      expect(pages.map(({ totalCount }) => totalCount)).toEqual([15, 15, 15, 15, 15]);
      const ids = pages.flatMap(({ ranked }) => ranked.map(({ _id }) => _id));
      expect([ids.length, new Set(ids).size]).toEqual([15, 15]);
    }
    const parts = (["passages", "entries"] as const).flatMap((finds) => find(vault, "honey milk", { finds }));
    expect(parts).toEqual(find(vault, "honey milk"));
  });

  it("takes no notice of what the reader may not see", () => {
    const vault = createVault();
    addEntry(vault, "Lisbon", [{ text: "Door", datastore: 2 }]);
    addEntry(vault, "Lisbon again", ["Door", { text: "Lisbon door", datastore: 2 }]);
    expect(find(vault, "lisbon door", { inDeletion: [2] })).toEqual(["Lisbon again", "Door"]);
  });

  it("takes other accents as well, for people", () => {
    const vault = createVault();
    addEntry(vault, "München", ["Der Code für die Tür"]);
    expect(find(vault, "munchen tur", { isForPeople: true })).toEqual(["München", "Der Code für die Tür"]);
    expect(find(vault, "munchen tur")).toEqual([]);
  });
});

it("gives lists the entries that hold all words, in one passage or several", () => {
  const vault = createVault();
  addEntry(vault, "München", ["Der Code für die Tür"]);
  addEntry(vault, "Brief", ["Die Tür in München"]);
  addEntry(vault, "München im Herbst", ["Regen"]);
  addRow(vault, "block", { datastore: 1, container: null, content: "Tür, München", metadata: null });
  const found = selectFoundEntries(vault, "munchen tur");
  const query = sql<{ content: string }>`SELECT content FROM block WHERE _id IN (${found}) ORDER BY _id`;
  const texts = vault.all(query.compile(vault.compose)).map(({ content }) => content);
  expect(texts).toEqual(["München", "Brief", "Tür, München"]);
});

it("gives lists other spellings where only a source that is being deleted has the typed one", () => {
  const vault = createVault();
  addEntry(vault, "München", []);
  addRow(vault, "block", { datastore: 2, container: null, content: "Munchen", is_entry: 1, metadata: null });
  vault.run("UPDATE datastore SET status = 'deleting' WHERE _id = 2");
  const query = sql<{ _id: number }>`SELECT _id FROM (${selectFoundEntries(vault, "munchen")})`;
  expect(vault.all(query.compile(vault.compose))).toEqual([{ _id: 1 }]);
});

it("gives lists the entries that hold very common words apart, too", () => {
  const vault = createVault();
  vault.run(`
    WITH RECURSIVE number(value) AS (SELECT 1 UNION ALL SELECT value + 1 FROM number WHERE value <= 50000)
    INSERT INTO block (source_uid, content, sequence, ctime, mtime, datastore, annotations_text, annotations_blocks,
      annotations_marks, id_path) SELECT value, 'Milk and honey', 1, 1, 1, 2, '', '', '', '' FROM number`);
  addEntry(vault, "Honey", ["Milk"]);
  addEntry(vault, "Only honey", ["Bread"]);
  addRow(vault, "datastore", { _id: 3, datasource: 1, status: "deleting" });
  addEntry(vault, "Honey that goes", [{ text: "Milk", datastore: 3 }]);
  const found = selectFoundEntries(vault, "honey milk");
  const query = sql<{ content: string }>`SELECT content FROM block WHERE _id IN (${found}) AND is_entry`;
  expect(vault.all(query.compile(vault.compose))).toEqual([{ content: "Honey" }]);
});

it("tells what has most of the rarest words, but only where nothing holds all", () => {
  const vault = createVault();
  for (let index = 0; index < 20; index += 1)
    addEntry(vault, `A note on the sunday ${index}`, ["Nothing else"]);
  addEntry(vault, "Piano recital", ["When: Sunday"]);
  const findNear = (query: string) => find(vault, query, { finds: "near" });
  expect(findNear("piano sunday saxophone")).toEqual(["Piano recital", "When: Sunday"]);
  expect(findNear("piano sunday")).toEqual([]);
  expect(findNear("piano NOT sunday")).toEqual([]);
});

it("tells what comes close of the searched sources alone, in any writing", () => {
  const vault = createVault();
  addEntry(vault, "Lisbon airport, parking, tickets, luggage and customs", []);
  addEntry(vault, "密码是四七一一", []);
  addRow(vault, "block", {
    datastore: 2,
    container: null,
    is_entry: 1,
    content: "The garage",
    metadata: null,
  });
  const scope = sql<never>`block.datastore = 2`;
  const words = "lisbon airport parking tickets luggage garage";
  expect(find(vault, words, { finds: "near", scope })).toEqual(["The garage"]);
  expect(find(vault, "密码 天气", { finds: "near" })).toEqual(["密码是四七一一"]);
});
