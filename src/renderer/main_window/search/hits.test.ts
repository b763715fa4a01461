/*
 * Checks how rows of a search become hits that people can read, and how repeated ones are joined.
 * The tests build bare rows, pass them through `toHits` and look at the excerpt, speaker, time or
 * properties of the result. Rows hold only the fields that a test needs, so they are cast to the
 * type of the response. Where ancestors are passed, they play the documents that a row belongs to;
 * without them, a row stands for its own document.
 */
import { expect, it } from "vitest";
import type { FtsSearchResponse } from "../../../../shared/data-grid/data-grid-requests.ts";
import { textOf, toHits, withoutRepetitions } from "./hits.ts";

type Found = FtsSearchResponse["data"];

/**
 * Spreads the given row last, so a test can replace any of the defaults, such as `_id`, which is
 * otherwise the place in the list. No properties match here, so the text of a hit comes from the
 * row itself.
 */
const find = (rows: readonly object[], search: string) => {
  const place = { datastoreName: "", idPath: [], container: null, metadata: {} };
  const found = rows.map((row, index) => ({
    row: { ...place, _id: index, sourceUid: `${index}`, offsetContent: { text: "" }, ...row },
    matchedColumns: ["content"],
    propertyMatches: [],
  }));
  return toHits(found as unknown as Found, [], search);
};

it("shows a text as it is read, without what can't be shown in a line", () => {
  // The range counts the object character at the start as place 0, so "The" begins at 1 and "500"
  // fills 13 to 15. Place 16 is the "1" of the footnote, which has to vanish, or the rent would
  // read 5001.
  const marks = [{ type: "superscript", range: "[16..17)", attributes: { footnote: "1" } }];
  const rent = {
    content: "The rent is 500[^1] euros",
    offsetContent: { text: "\uFFFCThe rent is 5001 euros", marks },
  };
  // The author stands only in the parsed properties, not in the content, so finding "ann" shows
  // that the parsed ones are searched. "paint 2025" has a word in two of them, and both are told.
  const parsed = { tags: ["paint", "done"], created: "2025-10-09", author: "[[People/Ann|Ann]]" };
  const properties = {
    content: "---\ntags: [paint, done]\ncreated: 2025-10-09\n---",
    metadata: { blockType: "frontmatter", parsed },
  };
  const write = (row: object, search: string) => textOf(find([row], search)[0]!.excerpt);
  expect(write(rent, "rent")).toBe("The rent is 500 euros");
  expect(write(properties, "paint")).toBe("tags: paint, done");
  expect(write(properties, "ann")).toBe("author: Ann");
  expect(write(properties, "paint 2025")).toBe("tags: paint, done · created: 2025-10-09");
});

it("tells a picture by its name, once", () => {
  const place = { _id: 1, sourceUid: "a", datastoreName: "", idPath: [] };
  const row = { ...place, content: "", offsetContent: { text: "" }, metadata: {} };
  // With no text of its own, the row takes the first matched value as its text. That text already
  // holds "contoso", so no word is missing and the property isn't listed a second time.
  const propertyMatches = [{ key: "file_name", value: "Contoso.png" }];
  const found = [{ row, matchedColumns: ["property_text"], propertyMatches }] as unknown as Found;
  const { excerpt, properties } = toHits(found, [], "contoso")[0]!;
  expect([textOf(excerpt), properties]).toEqual(["Contoso.png", []]);
});

it("tells beside a text where the words stand that it lacks", () => {
  const place = { _id: 1, sourceUid: "a", datastoreName: "", idPath: [] };
  const row = { ...place, content: "Harbour", offsetContent: { text: "" }, metadata: {} };
  // The content holds "harbour" but not "lee". Only the value with the missing word is listed; the
  // subject would merely repeat the text.
  const propertyMatches = [
    { key: "subject", value: "Harbour" },
    { key: "from_name", value: "Ann Lee" },
  ];
  const found = [{ row, matchedColumns: ["content", "property_text"], propertyMatches }];
  const [hit] = toHits(found as unknown as Found, [], "harbour lee");
  expect(hit!.properties.map(({ key }) => key)).toEqual(["from_name"]);
});

it("lists a message once, and what was thought before it", () => {
  // The line is 251 characters long, so entry 1 holds a shortened copy of entry 3. The longer part
  // is kept and takes the place of the message, in front of 2. Entries 2 and 4 lie in the same
  // container but say something else, so they stay.
  const line = "The harbour is open. ".repeat(12).trim();
  const turn = {
    shape: ["chat", "turn", "message", "assistant"],
    entity: { type: "Turn", subtype: "assistant" },
  };
  const thinking = { ...turn, processed_data: { blockType: "assistant_thinking" } };
  const rows = [
    { _id: 1, content: `${line.slice(0, 200)}...`, metadata: turn },
    { _id: 2, container: 1, content: "Is the harbour open?", metadata: thinking },
    { _id: 3, container: 1, content: line },
    { _id: 4, container: 1, content: "A harbour has boats." },
  ];
  expect(withoutRepetitions(find(rows, "harbour")).map(({ _id }) => _id)).toEqual([3, 2, 4]);
});

/** What a search finds in a turn of a recording. */
function findInTurn(
  search: string,
  content = "Ann Lee  0:03\nHello, Bob.",
  processed_data: object = { speaker: "Ann Lee", timestamp: "0:03" },
) {
  const row = {
    _id: 2,
    sourceUid: "turn",
    datastoreName: "",
    idPath: [],
    content,
    offsetContent: { text: `\uFFFC${content}` },
    metadata: { entity: { subtype: "speaker", properties: { speaker: "Ann Lee" } }, processed_data },
  };
  const found = [{ row, matchedColumns: ["content"], propertyMatches: [] }];
  const [hit] = toHits(found as unknown as FtsSearchResponse["data"], [], search);
  return [hit!.speaker, textOf(hit!.excerpt)];
}

it("reads links between notes as their names", () => {
  // A single known link among the components is enough for all three to be read as names, even
  // those that it doesn't mention. Without components the brackets stay as they were typed.
  const text = "See [[Kyoto#Inns|the inns]], [[Osaka]] and ![[sea.png|300]]";
  const find = (component_entities: readonly object[]) => {
    const metadata = { processed_data: {}, component_entities };
    const row = {
      _id: 1,
      sourceUid: "a",
      datastoreName: "",
      idPath: [],
      content: text,
      offsetContent: { text },
      metadata,
    };
    const found = [{ row, matchedColumns: ["content"], propertyMatches: [] }];
    return textOf(toHits(found as unknown as FtsSearchResponse["data"], [], "see")[0]!.excerpt);
  };
  const kyoto = { entity_subtype: "markdown-note", entity_properties: { asset_uri: "Kyoto#Inns" } };
  expect(find([kyoto])).toBe("See the inns, Osaka and sea.png");
  expect(find([])).toBe(text);
});

it("names who says something once", () => {
  // The line with the name is cut from the text, because the speaker is told beside it.
  expect(findInTurn("hello")).toEqual(["Ann Lee", "Hello, Bob."]);
  // Here the match lies in that very line, so the whole text is shown. It then starts with the
  // name, and the speaker is left out.
  expect(findInTurn("Lee")).toEqual([undefined, "Ann Lee 0:03 Hello, Bob."]);
  // The line with the name may be a text of its own.
  expect(findInTurn("rent", "The rent is due.", { speakerAbove: "Ann Lee" })).toEqual([
    "Ann Lee",
    "The rent is due.",
  ]);
});

it("shows a clause with its number, by which it can be found", () => {
  // The number is kept in the metadata alone; the content doesn't hold "2.2", so the match depends
  // on the label being written in front.
  const metadata = { original: { wordAst: { list: { label: "2.2" } } } };
  const content = "The rent is due";
  const place = { _id: 1, sourceUid: "a", datastoreName: "", idPath: [] };
  const row = { ...place, content, offsetContent: { text: content }, metadata };
  const found = [{ row, matchedColumns: ["content"], propertyMatches: [] }];
  const [hit] = toHits(found as unknown as FtsSearchResponse["data"], [], "2.2");
  expect(textOf(hit!.excerpt)).toBe("2.2 The rent is due");
});

it("says what a line of a contact’s card is", () => {
  const metadata = {
    shape: ["list", "item", "contact-detail", "birthday"],
    normalized: { date: "1985-04-12" },
  };
  // Lists show how a contact begins, without any search.
  for (const search of ["1985", ""]) {
    // The pattern leaves open how the date is written between the label and the year.
    const [hit] = find([{ content: "1985-04-12", metadata }], search);
    expect(textOf(hit!.excerpt)).toMatch(/^Birthday: .*1985/);
  }
});

it("tells of an appointment in a mailbox as people read it", () => {
  const entry = {
    _id: 1,
    sourceUid: "a",
    datastoreId: 1,
    datastoreName: "",
    idPath: [],
    isEntry: true,
    content: "Weekly meeting",
    offsetContent: { text: "Weekly meeting" },
    createdTime: new Date(5),
    metadata: {
      entity: { properties: { startDate: "2011-06-22T05:30:00.000Z", endDate: null, location: "Room 5" } },
      original: { requiredAttendees: "Ann Lee", originalFolderPath: "Top of Personal Folders/Calendar" },
    },
  };
  const content = "Start: 2011-06-22T05:30:00.000Z\nLocation: Room 5\nRequired: Ann Lee";
  // Leads to the entry by `idPath` and the same `datastoreId`, which together are the key for
  // finding ancestors. Its own time of 0 counts as none.
  const row = {
    ...entry,
    _id: 2,
    sourceUid: "a:details",
    idPath: ["a"],
    isEntry: false,
    content,
    offsetContent: { text: content },
    createdTime: new Date(0),
    metadata: { processed_data: { blockType: "calendar-details" } },
  };
  const found = [{ row, matchedColumns: ["content"], propertyMatches: [] }];
  type Found = FtsSearchResponse["data"];
  const [hit] = toHits(found as unknown as Found, [entry as unknown as Found[number]["row"]], "room");
  // Only the year is checked, since day and hour may be written differently in another time zone.
  expect(textOf(hit!.excerpt)).toMatch(/2011.* · Room 5 · Ann Lee · Calendar$/);
  expect(hit!.excerpt).toContainEqual({ text: "Room", isMatch: true });
  expect(hit!.time).toBe(Date.UTC(2011, 5, 22, 5, 30));
  // Shown where the title was found.
  expect(hit!.document.appointment).toMatch(/2011.* · Room 5$/);
  const { properties: appointment } = entry.metadata.entity;
  // Carries the same appointment inside a mail and drops the `original` metadata, so neither
  // guests nor folder follow the place. The hit keeps the time of the mail, 5, rather than the
  // start of the appointment.
  const mail = { ...entry, metadata: { entity: { type: "Email", properties: { appointment } } } };
  const [invitation] = toHits(found as unknown as Found, [mail as unknown as Found[number]["row"]], "room");
  expect(textOf(invitation!.excerpt)).toMatch(/2011.* · Room 5$/);
  expect(invitation!.time).toBe(5);
});

it("names whose words were found, though somebody else passed them on or quotes them", () => {
  const properties = { is_from_me: true, forwarded_from: "Carla" };
  const shape = ["chat", "turn", "message", "forward"];
  const passedOn = { content: "I am pregnant", metadata: { shape, entity: { type: "Message", properties } } };
  const mail = { entity: { type: "Email", properties: { from_name: "Ada Berg" } } };
  // Has no speaker of its own, so the sender of the mail is named as the one who quotes.
  const quoted = { content: "To Norway", isQuoted: true, metadata: mail };
  expect(find([passedOn, quoted], "").map(({ speaker }) => speaker)).toEqual([
    "Carla, forwarded by You",
    "quoted by Ada Berg",
  ]);
});
