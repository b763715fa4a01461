/*
 * Checks what a reader gets to see of a document: which rows are shown, who is named as speaking,
 * what is folded into asides, and where sources, branches and months are told. Each test writes
 * its rows as short tuples that begin with depth and text, has storedRows make document rows of
 * them, and mostly passes these to arrangeRows. Where the visible text matters, show turns the
 * arrangement into plain lines; elsewhere the places and the hidden flags are compared directly.
 * The id of a row is its place plus one, which the ids in open, sizes and forks rely on.
 */
import { expect, it } from "vitest";
import { arrangeRows, showsText, sourcesBelow } from "./arrange-rows.ts";
import type { DocumentRow } from "./document-row.ts";
import { storedRows, THOUGHTS, turn } from "./testing/stored-rows.ts";

const FINISHED = { original: { end_turn: true } };
const HIDDEN = { display_metadata: { shouldDisplay: false } };

/**
 * The user's turn and the thoughts each have a child with the same text, which must not be shown
 * twice. The last two rows are both finished answers, so the second counts as another one.
 */
const CONVERSATION = storedRows([
  [0, "Ferries"],
  [1, "", turn("system", ["hidden"], HIDDEN)],
  [1, "Does it run?", turn("user")],
  [2, "Does it run?"],
  [1, "Let me look", THOUGHTS],
  [2, "Let me look"],
  [1, "12 results", turn("tool", ["web-search"], HIDDEN)],
  [1, "Yes.", turn("assistant", ["thinking"], FINISHED)],
  [1, "Yes, daily.", turn("assistant", [], FINISHED)],
]);

/**
 * Writes an arrangement as the lines that a reader would see. A hidden place gives nothing, a
 * place that is neither hidden nor loaded gives "?", and closed asides give the names of their
 * group in brackets, once, at the head.
 */
function show(rows: readonly (DocumentRow | undefined)[], open: readonly number[] = [], sizes = new Map()) {
  const chosen = new Map(open.map((id) => [id, true]));
  const { places, hidden, endless } = arrangeRows(rows, { chosen, sizes });
  // Array.from can return lists and strings here, whereas the map of a Uint8Array could only hold
  // numbers.
  const lines = Array.from(hidden, (isHidden, index) => {
    const place = places[index];
    if (isHidden) return [];
    if (!place) return "?";
    const { row, asides } = place;
    return [
      ...(place.hasSpeaker ? [`${row.speaker!.name}${place.isAnotherAnswer ? " again" : ""}:`] : []),
      ...(asides?.head === place ? [`(${[...asides.names].join(", ")})`] : []),
      ...(showsText(place) && (!row.aside || place.isOpen) ? [row.source] : []),
    ];
  });
  return { lines: lines.flat(), endless };
}

it("tells who speaks, shows each text once, and leaves closed what tools do", () => {
  expect(show(CONVERSATION).lines).toEqual([
    "Ferries",
    "You:",
    "Does it run?",
    "Assistant:",
    "(Thought about it, Searched the web)",
    "Yes.",
    "Assistant again:",
    "Yes, daily.",
  ]);
  // Id 5 is the head of the asides. The tool's row after it takes its open state from the head, so
  // opening one shows both texts.
  expect(show(CONVERSATION, [5]).lines).toEqual(expect.arrayContaining(["Let me look", "12 results"]));
});

it("takes what follows the call of a tool for the same answer", () => {
  // This turn has ended too, but it is addressed to a tool, so it doesn't count as a finished
  // answer. The next one, addressed to "all", does, and therefore only the third text is told as
  // "again".
  const call = { original: { end_turn: true, recipient: "canmore.create_textdoc" } };
  const rows = storedRows([
    [0, "A letter"],
    [1, "Write it", turn("user")],
    [1, "Dear Ada", turn("assistant", [], call)],
    [1, "I have written it.", turn("assistant", [], { original: { end_turn: true, recipient: "all" } })],
    [1, "Here it is.", turn("assistant", [], FINISHED)],
  ]);
  expect(show(rows).lines).toEqual([
    "A letter",
    "You:",
    "Write it",
    "Assistant:",
    "Dear Ada",
    "I have written it.",
    "Assistant again:",
    "Here it is.",
  ]);
});

it("lists the web pages of a search in its place, and those of an answer below all of its text", () => {
  const page = (source_url: string, placement: string, fields = {}) => ({
    entity_type: "Citation",
    placement,
    entity_properties: { title: "Tides", source_url, ...fields },
  });
  const found = [page("https://a.example", "appended"), page("https://b.example", "appended")];
  // The same page as b, apart from the tracking parameter, which has to go before the two can be
  // recognized as one.
  const cited = page("https://b.example?utm_source=chatgpt.com", "inline", { citation_key: "turn0search1" });
  const rows = storedRows([
    [0, "Ferries"],
    [1, "When is high tide?", turn("user")],
    [1, "<web_search: tool_request>", turn("tool", ["web-search"], HIDDEN)],
    [
      1,
      "<web_search: 1_groups, 2_results>",
      turn("tool", ["web-search"], { ...HIDDEN, component_entities: found }),
    ],
    [1, "At noon.", turn("assistant", [], { component_entities: [...found, cited] })],
    [2, "At noon."],
    [2, "Hurry."],
    [1, "Thanks", turn("user")],
  ]);
  const { places, hidden } = arrangeRows(rows, { chosen: new Map([[4, true]]), sizes: new Map() });
  // Only the request is hidden: it has no text to show and no pages. The results stay, since their
  // sources count as content.
  expect([...hidden]).toEqual([0, 0, 1, 0, 0, 0, 0, 0]);
  expect(showsText(places[3]!)).toBe(false);
  const listed = places.map((place) => sourcesBelow(place!)?.list.map(({ url }) => url));
  const a = "https://a.example";
  const b = "https://b.example";
  // The results are an aside and list their own pages. Those of the answer at place 4 wait until
  // place 6, the last row of its turn, and there the cited page b comes before a.
  expect(listed).toEqual([undefined, undefined, undefined, [a, b], undefined, undefined, [b, a], undefined]);
  expect(rows[4]!.sources.byKey.get("turn0search1")).toBe(b);
});

it("shows the documents that an assistant writes in its answer, and nothing of how they were saved", () => {
  // A part of the assistant's turn that uses a tool or returns its result. The tests below differ
  // in block type, tool and file name, and these decide whether its text is shown.
  const part = (blockType: string, toolName = "", fileName = "") =>
    turn("assistant", [], {
      shape: ["chat", "turn", "message", "tool", toolName],
      processed_data: { blockType, toolName, fileName },
    });
  const page = { entity_subtype: "claude-citation", entity_properties: { url: "https://a.example" } };
  const rows = storedRows([
    [0, "Bread"],
    [1, "Here it is", turn("assistant", [], { component_entities: [page] })],
    [2, "Here it is"],
    [2, "artifacts", part("assistant_tool_use", "artifacts")],
    [3, "A recipe"],
    [2, "artifacts", part("assistant_tool_result", "artifacts")],
    [3, "OK"],
    [2, "Token Budget", part("assistant_token_budget")],
    [2, "create_file", part("assistant_tool_use", "create_file", "letter.md")],
    [3, "Dear baker"],
    [2, "create_file", part("assistant_tool_result", "create_file")],
    [3, "File created"],
    [2, "str_replace", part("assistant_tool_use", "str_replace", "letter.md")],
    [3, "Dear miller"],
    [2, "str_replace", part("assistant_tool_result", "str_replace")],
    [3, "File changed"],
    [2, "create_file", part("assistant_tool_use", "create_file")],
    [3, "print(1)"],
    [2, "Enjoy"],
  ]);
  // The last create_file has no file name, so it becomes a closed aside and "print(1)" stays
  // hidden below it. The results and the token budget leave no line at all.
  const documents = ["Here it is", "A recipe", "Dear baker", "Dear miller", "(Wrote a file)"];
  expect(show(rows).lines).toEqual(["Bread", "Assistant:", ...documents, "Enjoy"]);
  const places = arrangeRows(rows, { chosen: new Map(), sizes: new Map() }).places;
  // The page belongs to the turn at place 1, but is listed below "Enjoy", the last row shown of
  // that turn.
  expect(places.filter((place) => place && sourcesBelow(place)).map((place) => place!.row.source)).toEqual([
    "Enjoy",
  ]);
});

it("leaves out other branches, and tells of them where the shown one begins to speak", () => {
  const fork = { kind: "answer", turns: [5, 9], shown: 5 } as const;
  // The two ways to hide a branch: by the id of its turn for rows that are loaded, here 9, and by
  // places for those that aren't, here 9 and 10, as the end of a gap is excluded.
  const path = { hidden: new Set([9]), forks: new Map([[5, fork]]), gaps: [[9, 11]] } as const;
  const rows = [...CONVERSATION, undefined, undefined];
  const { places, hidden } = arrangeRows(rows, { chosen: new Map(), sizes: new Map(), path });
  // From place 7 on, "Yes." stays, the turn with id 9 is hidden by its id, and the two unknown
  // places by the gap.
  expect([...hidden.subarray(7)]).toEqual([0, 1, 1, 1]);
  expect(places.filter((place) => place?.fork).map((place) => place!.row.id)).toEqual([5]);
});

it("tells of other branches also where thoughts follow others", () => {
  const rows = storedRows([
    [0, "Ferries"],
    [1, "The timetable", THOUGHTS],
    [1, "The tides", THOUGHTS],
  ]);
  // Without the fork, the second thoughts would join the first and be hidden while these are
  // closed. The fork starts a new group at id 3, so that row is a head of its own and can tell of
  // the other branch.
  const fork = { kind: "answer", turns: [3, 9], shown: 3 } as const;
  const path = { hidden: new Set<number>(), forks: new Map([[3, fork]]), gaps: [] };
  const { places, hidden } = arrangeRows(rows, { chosen: new Map(), sizes: new Map(), path });
  expect(places[2]?.fork).toBe(fork);
  expect([...hidden]).toEqual([0, 0, 0]);
});

it("names people when they begin to speak, or go on after a pause, and nobody for what just happened", () => {
  const anna = { entity: { type: "Message", subtype: "direct", properties: { sender_name: "Anna" } } };
  const rows = storedRows([
    [0, "Ferries"],
    [1, "Hello", turn("direct", [], anna)],
    [1, "Are you there?", turn("direct", [], anna), 1],
    [1, "Still there?", turn("direct", [], anna), 90],
    [1, "Anna left", turn("system", [], { entity: { type: "Event" } }), 91],
  ]);
  expect(show(rows).lines).toEqual([
    "Ferries",
    "Anna:",
    "Hello",
    "Are you there?",
    "Anna:",
    "Still there?",
    "Anna left",
  ]);
});

it("keeps a closed part closed where it isn't loaded", () => {
  const rows = [...CONVERSATION.slice(0, 6), undefined, undefined, ...CONVERSATION.slice(7)];
  // The part with id 5 is closed, but its size isn't known. The places after its loaded child
  // can't be told from what follows it, so they stay "?" and the id is reported as endless.
  expect(show(rows)).toMatchObject({ lines: expect.arrayContaining(["?"]), endless: [5] });
  // The part begins at place 4 and has 4 blocks, so it reaches up to place 8, excluded. Places 6
  // and 7 are hidden without being loaded.
  const measured = show(rows, [], new Map([[5, 4]]));
  expect(measured).toMatchObject({ lines: expect.not.arrayContaining(["?"]), endless: [] });
});

it("indents lists and outlines, not what lies below headings, and reads quotes once", () => {
  const rows = storedRows([
    [0, "Note", { blockType: "file" }],
    [1, "# One", { blockType: "heading", depth: 1 }],
    [2, "- a", { blockType: "listItem", depth: 0 }],
    [3, "- b", { blockType: "listItem", depth: 1 }],
    [4, "in b", { blockType: "paragraph" }],
    [2, "said", { blockType: "blockquote" }],
    [3, "said", { blockType: "paragraph" }],
    [2, "cell", { blockType: "table" }],
    [3, "cell"],
    [4, "cell"],
  ]);
  const { places, hidden } = arrangeRows(rows, { chosen: new Map(), sizes: new Map() });
  // A heading adds no indent to what lies below it, but a list item does: "- a" stands at 0, "- b"
  // at 1 and its paragraph at 2. The quote below the heading is back at 0.
  expect(places.map((place) => place!.indent).slice(0, 6)).toEqual([0, 0, 0, 1, 2, 0]);
  // Places 6, 8 and 9 lie in the quote or the table, which already show the same text.
  expect([...hidden]).toEqual([0, 0, 0, 0, 0, 0, 1, 0, 1, 1]);
});

it("shows the first message of a conversation that is named after it, and opens what a tool did at once", () => {
  const rows = storedRows([
    [0, "Run the tests"],
    [1, "Run the tests", turn("user")],
    [1, "2 passed", turn("tool")],
    [2, "2 passed", turn("tool", ["Bash"], { processed_data: { toolName: "Bash" } })],
  ]);
  expect(show(rows).lines).toEqual(["Run the tests", "You:", "Run the tests", "Assistant:", "(Used a tool)"]);
  // Opening id 3 is enough, since what lies in an aside opens with it. The text comes from the row
  // below, because an aside with children leaves it to them.
  expect(show(rows, [3]).lines.at(-1)).toBe("2 passed");
});

it("tells of a recording who spoke when, and lets the same person go on", () => {
  const said = (speaker: string, timestamp: string) => ({
    entity: { type: "Turn", properties: { speaker } },
    shape: ["chat", "turn", "segment", speaker ? "speaker-known" : "speaker-unknown"],
    processed_data: { speaker, timestamp },
  });
  const rows = storedRows([
    [0, "Sync", { shape: ["chat", "container", "transcript"] }],
    [1, "Ann  0:03\nHello", said("Ann", "0:03")],
    [1, "and more", said("", "")],
    [1, "Ann  0:40", said("Ann", "0:40")],
    [1, "0:50\nUnnamed", said("", "0:50")],
  ]);
  // Ann is named twice because a known moment always names the speaker. Her row at 0:40 has no
  // text left, yet its moment keeps it from being hidden as empty. Where no speaker is known, the
  // time stays in the text and the moment is empty.
  expect(show(rows).lines).toEqual(["Sync", "Ann:", "Hello", "and more", "Ann:", "0:50\nUnnamed"]);
  expect(rows.map(({ moment }) => moment)).toEqual(["", "0:03", "", "0:40", ""]);
});

it("shows a file without its name in words", () => {
  const media = { type: "media", attributes: { source: "metadata", filename: "a.mp3", sha256: "a" } };
  // The words "Audio: a.mp3" only repeat the name of the attached file, so they don't count as
  // text.
  const [, row] = storedRows([
    [0, "Sync"],
    [1, "Audio: a.mp3", {}, 0, [media]],
  ]);
  expect(row).toMatchObject({ hasText: false, attachments: [{ filename: "a.mp3" }] });
});

it("names the months of a calendar once, also where files lie below its events", () => {
  const event = (start: string) => ({
    entity: { type: "Event", properties: { start_datetime: start } },
    original: { start },
  });
  const rows = storedRows([
    [0, "Choir"],
    [1, "Rehearsal", event("2024-03-12T18:00:00Z")],
    [2, "Map.pdf"],
    [1, "Concert", event("2024-03-19T18:00:00Z")],
    [1, "Party", event("2024-04-12T18:00:00Z")],
  ]);
  const { places } = arrangeRows(rows, { chosen: new Map(), sizes: new Map() });
  const begun = places.filter((place) => place?.newMonth).map((place) => place!.row.source);
  // The concert is compared with the rehearsal, past the deeper row of the file between them, and
  // both are in March. The rehearsal begins a month because the title before it has no event.
  expect(begun).toEqual(["Rehearsal", "Party"]);
});

it("shows an appointment of a mailbox as an event, without the text that says the same for programs", () => {
  const rows = storedRows([
    [
      0,
      "Weekly meeting",
      {
        entity: { type: "Event", properties: { startDate: "2011-06-22T05:30:00.000Z", location: "Room 5" } },
        original: { requiredAttendees: "Bob", originalFolderPath: "Top of Personal Folders/Calendar" },
      },
    ],
    [1, "Start: 2011-06-22T05:30:00.000Z", { processed_data: { blockType: "calendar-details" } }],
  ]);
  const event = {
    start: new Date("2011-06-22T05:30:00Z"),
    location: "Room 5",
    guests: ["Bob"],
    folder: "Calendar",
  };
  // The start comes from startDate, the guests from the attendees, and the folder is the last part
  // of its path. The row below is left out because its type is "calendar-details" and its text
  // begins with "Start: ".
  expect(rows[0]).toMatchObject({ event });
  expect(show(rows).lines).toEqual(["Weekly meeting"]);
});
