/*
 * Checks what vault.getDocument returns for documents of many kinds: plain trees, articles,
 * tables, quotations, conversations, mails and appointments. Each test starts its own vault, adds
 * blocks whose metadata gives them their kind, and reads them through the action as a caller
 * would. A recurring concern is text that is stored twice, in a block and again in the blocks
 * below it, which has to be read once without losing the place where the next page begins. Some
 * tests hold joinRepetitions against the same blocks, as it has to agree on which block stands for
 * a text.
 */
import { expect, it } from "vitest";
import {
  AGENT,
  agentOf,
  type Caller,
  startVaultActions,
  USER,
  VAULT,
} from "../../block-navigation/testing/start-vault-actions.ts";
import { joinRepetitions } from "../reading/find-repetitions.ts";
import { createGetDocumentAction } from "./create-get-document-action.ts";

async function start() {
  const started = await startVaultActions((parts) => [createGetDocumentAction(parts)]);
  // The details are spread last, so a test can also replace the vault. Without a caller the user
  // is asking.
  const read = (rootId: number, details: object = {}, caller: Caller = USER) =>
    started.ask("vault.getDocument", { vaultId: VAULT, rootId, ...details }, caller);
  return { ...started, read };
}

it("reads a document page by page, and cuts long blocks", async () => {
  const { addBlock, read } = await start();
  const root = addBlock("Root", { sequence: 1 });
  const place = { container: root, root_id: root };
  // Added before its sibling but with the higher sequence, to show that the sequence and not the
  // order of creation decides the reading order.
  const last = addBlock("0123456789", { ...place, sequence: 2 });
  const first = addBlock("One", { ...place, sequence: 1 });
  // The root counts as a block of its own at depth 0, so a limit of 2 returns it and one child,
  // and the next page begins at 2.
  expect(await read(root, { limit: 2 })).toEqual({
    rootId: root,
    blocks: [
      { id: root, handle: `B${root}`, depth: 0, content: "Root", truncated: false },
      { id: first, handle: `B${first}`, depth: 1, content: "One", truncated: false },
    ],
    totalCount: 3,
    hasMore: true,
    nextOffset: 2,
    limitations: [],
  });
  expect(await read(root, { limit: 2, offset: 2, maxCharsPerBlock: 4 })).toMatchObject({
    blocks: [{ id: last, content: "0123", truncated: true }],
    totalCount: 3,
    hasMore: false,
    nextOffset: null,
    limitations: [`block-truncated:${last}`],
  });
  const beyond = { blocks: [], totalCount: 3, hasMore: false, limitations: [] };
  // An offset behind the end is no failure: the page is empty, but the total is still 3 and there
  // is no limitation.
  expect(await read(root, { offset: 9 })).toMatchObject(beyond);
  // The total counts only the blocks within maxDepth, here the root alone.
  expect(await read(root, { maxDepth: 0 })).toMatchObject({ blocks: [{ id: root }], totalCount: 1 });
});

it("reads the text of an article, not its markup", async () => {
  const { addBlock, read } = await start();
  const article = addBlock("<ul><li>Rye</li><li>Caraway</li></ul>", {
    searched_text: "Rye\nCaraway",
    annotations_text: "",
  });
  expect(await read(article)).toMatchObject({ blocks: [{ content: "Rye\nCaraway", truncated: false }] });
  // The limit applies to the text without markup: three characters give "Rye" and not "<ul".
  expect(await read(article, { maxCharsPerBlock: 3 })).toMatchObject({
    blocks: [{ content: "Rye", truncated: true }],
  });
});

it("reads clauses with their numbers, and a table once", async () => {
  const { addBlock, read } = await start();
  const root = addBlock("Lease", { sequence: 0 });
  const add = (content: string, container: number, sequence: number, metadata: object) =>
    addBlock(content, {
      container,
      root_id: root,
      sequence,
      annotations_text: "",
      metadata: JSON.stringify(metadata),
    });
  const addPart = (content: string, container: number, sequence: number, blockType: string) =>
    add(content, container, sequence, { processed_data: { blockType } });
  add("Rent", root, 1, { original: { wordAst: { list: { label: "2.2" } } } });
  const table = addPart("Rye\t2\nRye\t2\nOats\t3", root, 2, "table");
  // Two rows are equal, so that going on behind a cut has to find the right one by its place and
  // not by its text.
  for (const [index, cells] of [
    ["Rye", "2"],
    ["Rye", "2"],
    ["Oats", "3"],
  ].entries()) {
    const row = addPart(cells.join("\t"), table, index, "table-row");
    for (const [column, cell] of cells.entries()) addPart(cell, row, column, "table-cell");
  }
  add("Signed", root, 3, {});
  const readTexts = async (details: object) => {
    const { blocks, ...page } = (await read(root, details)) as { blocks: { content: string }[] };
    return [blocks.map(({ content }) => content), page];
  };

  // The total counts every block, also those that aren't shown: the root, the clause, the table,
  // three rows, six cells and the last line make 13.
  const whole = { totalCount: 13, hasMore: false, nextOffset: null };
  expect(await readTexts({})).toMatchObject([
    ["Lease", "2.2 Rent", "Rye\t2\nRye\t2\nOats\t3", "Signed"],
    whole,
  ]);
  // The third block shown is the table at position 2. Its nine rows and cells take the positions 3
  // to 11 and are passed over, so the next page begins at 12.
  expect(await readTexts({ limit: 3 })).toMatchObject([{ length: 3 }, { hasMore: true, nextOffset: 12 }]);
  const cut = { limit: 3, maxCharsPerBlock: 8 };
  // Eight characters end the table in the middle of its second row. The first row and its cells
  // stand at 3 to 5, so reading goes on at 6, where the second row is read again as a whole. "2.2
  // Rent" has exactly eight characters and isn't cut.
  expect(await readTexts(cut)).toMatchObject([["Lease", "2.2 Rent", "Rye\t2\nRy"], { nextOffset: 6 }]);
  expect(await readTexts({ ...cut, offset: 6 })).toMatchObject([["Rye\t2", "Oats\t3", "Signed"], whole]);
});

it("reads a quotation once, and goes on in it where it is cut", async () => {
  const { addBlock, read, vault } = await start();
  const root = addBlock("Note", { sequence: 0 });
  const add = (
    content: string,
    container: number,
    sequence: number,
    blockType: string,
    rawContent?: string,
  ) =>
    addBlock(content, {
      container,
      root_id: root,
      sequence,
      annotations_text: "",
      metadata: JSON.stringify({ blockType, rawContent, processed_data: { datasource: "markdown" } }),
    });
  // The quotation as it was written, with its signs. It is what gets read, in place of the
  // content, which lacks them.
  const written = "> Rye\n>\n> - Oats\n>   - Rye";
  const quote = add("Rye\n\n- Oats\n  - Rye", root, 1, "blockquote", written);
  add("Rye", quote, 0, "paragraph");
  const item = add("- Oats", quote, 1, "listItem");
  add("- Rye", item, 0, "listItem");
  add("Bread", root, 2, "paragraph");
  const contentsOf = async (rootId: number, maxCharsPerBlock = 1000) =>
    ((await read(rootId, { maxCharsPerBlock })) as { blocks: { content: string }[] }).blocks.map(
      ({ content }) => content,
    );
  expect(await contentsOf(root)).toEqual(["Note", written, "Bread"]);
  // Sixteen characters reach exactly to the end of "Oats". What the cut text already holds isn't
  // repeated, so only the inner "- Rye" follows as a block of its own.
  expect(await contentsOf(root, 16)).toEqual(["Note", "> Rye\n>\n> - Oats", "- Rye", "Bread"]);
  // The item's own text doesn't contain its child, so here both are read.
  expect(await contentsOf(item)).toEqual(["- Oats", "- Rye"]);
  // The item gives way to the quotation that contains it and takes its place in the list. The
  // quotation's own entry then adds nothing.
  expect(joinRepetitions(vault, [item, root, quote])).toEqual([quote, root]);
});

it("goes on behind a cut table with what its signs have pushed out", async () => {
  const { addBlock, read } = await start();
  const root = addBlock("Prices", { sequence: 0 });
  const add = (content: string, container: number, sequence: number, blockType: string, details = {}) => {
    const metadata = JSON.stringify({ processed_data: { datasource: "word", blockType } });
    const place = { container, root_id: root, sequence, metadata };
    return addBlock(content, { annotations_text: "", ...place, ...details });
  };
  // The deletion of the first three characters is shown with two signs on either side, so the text
  // grows from 8 to 12 characters.
  const table = add("Rye\nOats", root, 1, "table", {
    annotations_text: "Rye\nOats",
    annotations_blocks: "[]",
    annotations_marks: JSON.stringify([{ type: "delete", range: "[0..3)", attributes: {} }]),
  });
  for (const [index, row] of ["Rye", "Oats"].entries()) add(row, table, index, "table-row");
  const contentsOf = async (maxCharsPerBlock: number) =>
    ((await read(root, { maxCharsPerBlock })) as { blocks: { content: string }[] }).blocks.map(
      ({ content }) => content,
    );
  expect(await contentsOf(12)).toEqual(["Prices", "~~Rye~~\nOats"]);
  // Without the signs the table would fit into eight characters. With them only the first row
  // does, and "Oats" has to follow as a row of its own, or it would be lost.
  expect(await contentsOf(8)).toEqual(["Prices", "~~Rye~~\n", "Oats"]);
});

it("reads a conversation like a transcript, and no text twice", async () => {
  const { addBlock, read } = await start();
  // Builds local times, as the transcript shows them, so the expected hours don't depend on the
  // time zone of the machine. Month 0 is January.
  const day = (date: number, hour: number) => new Date(2024, 0, date, hour).getTime();
  const chat = addBlock("Is it open?", { is_entry: 1 });
  let sequence = 0;
  const add = (
    content: string,
    shape: readonly string[],
    ctime: number,
    details: object,
    container = chat,
  ) => {
    const metadata = JSON.stringify({ shape: ["chat", "turn", "message", ...shape], ...details });
    sequence += 1;
    return addBlock(content, { container, root_id: chat, sequence, ctime, metadata });
  };
  const turn = (subtype: string, properties: object = {}) => ({
    entity: { type: "Turn", subtype, properties },
  });
  add("Be brief.", ["system"], day(5, 10), turn("system"));
  add("Is it open?", ["user"], day(5, 10), turn("user"));
  const answer = add("It is closed.", ["assistant"], day(5, 10), turn("assistant"));
  // Has the same text as the message above it and must not show up a second time. The next block
  // says something new and does.
  add("It is closed.", ["assistant", "text"], day(5, 10), {}, answer);
  const second = add("On Sundays.", ["assistant", "text"], day(5, 10), {}, answer);
  // The line break in the name becomes a space, which keeps the label on one line.
  add("Until when?", ["group"], day(5, 11), turn("group", { sender_name: "Ann\nLee" }));
  add("Hello?", ["group"], day(5, 12), turn("group", { sender_name: "Ann Lee" }));
  add("Well?", ["group"], day(6, 12), turn("group", { sender_name: "Ann Lee" }));
  // Midnight in UTC is shown as a date without an hour, followed by the timestamp from the
  // metadata. The first line of the content repeats speaker and time, and gives way to the label.
  add("Bob 0:03\nMonday", ["speaker-known"], Date.UTC(2024, 0, 7), {
    ...turn("speaker", { speaker: "Bob" }),
    processed_data: { speaker: "Bob", timestamp: "0:03" },
  });
  const readTexts = async (details: object) => {
    const { blocks, nextOffset } = (await read(chat, details)) as {
      blocks: { content: string }[];
      nextOffset: number | null;
    };
    return [...blocks.map(({ content }) => content), nextOffset];
  };

  const texts = [
    "Is it open?",
    "Instructions, 2024-01-05 10:00: Be brief.",
    "User, 2024-01-05 10:00: Is it open?",
    "Assistant, 2024-01-05 10:00: It is closed.",
    "On Sundays.",
    "Ann Lee, 2024-01-05 11:00: Until when?",
    "Ann Lee, 2024-01-05 12:00: Hello?",
    "Ann Lee, 2024-01-06 12:00: Well?",
    "Bob, 2024-01-07, 0:03: Monday",
  ];
  expect(await readTexts({})).toEqual([...texts, null]);
  // The next page begins at 5 and not at 4, because position 4 holds the repeated "It is closed.".
  expect(await readTexts({ limit: 4 })).toEqual([...texts.slice(0, 4), 5]);
  // Whoever begins there still has to know who goes on.
  const content = "Assistant, 2024-01-05 10:00: On Sundays.";
  // Position 4 is passed over here as well, so the page begins with "On Sundays.", which now
  // carries the label that it lacks in the middle of a page.
  expect(await readTexts({ limit: 2, offset: 4 })).toEqual([content, texts[5], 7]);
  expect(await read(second)).toMatchObject({ blocks: [{ content }], totalCount: 1 });
});

it("reads a long line of a message once, and what a tool was asked", async () => {
  const { addBlock, read, vault } = await start();
  const chat = addBlock("Bread", { is_entry: 1 });
  const answer = { shape: ["chat", "turn", "message", "assistant"], entity: { type: "Turn" } };
  const say = (content: string) =>
    addBlock(content, { container: chat, metadata: JSON.stringify(answer), ctime: 0 });
  // The line has 249 characters, while the message keeps only the first 200 and three dots. The
  // paragraph below has all of it and is read in its place.
  const line = "It rises. ".repeat(25).trim();
  const message = say(`${line.slice(0, 200)}...`);
  const paragraph = addBlock(line, { container: message, ctime: 0 });
  addBlock("Then it falls.", { container: message, ctime: 0 });
  const call = say("search: rye");
  const request = addBlock("rye", { container: call });
  const texts = [`Assistant: ${line}`, "Then it falls.", "search: rye"];
  // The different limits put the page breaks in different places, and the joined pages have to
  // give the same text each time.
  for (const limit of [1, 2, 3, 50]) {
    const pages: string[] = [];
    for (let offset: number | null = 0; offset !== null; ) {
      const page = (await read(chat, { limit, offset })) as {
        blocks: { content: string }[];
        nextOffset: number | null;
      };
      // A page that begins inside a message repeats the speaker. This removes the label except
      // before "It", where it belongs to the first line of the answer.
      pages.push(...page.blocks.map(({ content }) => content.replace(/^Assistant: (?!It)/, "")));
      offset = page.nextOffset;
    }
    expect(pages).toEqual(["Bread", ...texts]);
  }
  // The shortened message gives way to the paragraph with the full line, and the request to the
  // call whose text includes it.
  expect(joinRepetitions(vault, [message, request, paragraph, call])).toEqual([paragraph, call]);
});

it("reads an answer once and in its order, whatever was thought and done before", async () => {
  const { addBlock, read, vault } = await start();
  const chat = addBlock("Bread", { is_entry: 1 });
  const turn = { shape: ["chat", "turn", "message", "assistant"], entity: { type: "Turn" } };
  const add = (content: string, container: number, metadata: object) =>
    addBlock(content, { container, root_id: chat, ctime: 0, metadata: JSON.stringify(metadata) });
  const addAside = (content: string, container: number, blockType: string) =>
    add(content, container, { ...turn, processed_data: { blockType } });
  const readTexts = async (root: number, details: object = {}) =>
    ((await read(root, details)) as { blocks: { content: string }[] }).blocks.map(({ content }) => content);

  const answer = add("> It rises.", chat, turn);
  const thought = addAside("Yeast?", answer, "assistant_thinking");
  addAside("It rises.", answer, "assistant_tool_result");
  const paragraph = add("It rises.", answer, {});
  add("Then it falls.", answer, {});
  // The answer's own text is left out, since the paragraph below repeats it, and the label moves
  // to the thought that now comes first. "It rises." rightly stands twice: once as the result of a
  // tool and once as the answer.
  const texts = ["Assistant: Yeast?", "It rises.", "It rises.", "Then it falls."];
  expect(await readTexts(chat)).toEqual(["Bread", ...texts]);
  expect(await readTexts(answer)).toEqual([
    "Assistant: > It rises.",
    "Yeast?",
    "It rises.",
    "Then it falls.",
  ]);
  // At this depth the blocks below the answer are out of reach, so its own text has to stand for
  // them.
  expect(await readTexts(chat, { maxDepth: 1 })).toEqual(["Bread", "Assistant: > It rises."]);
  expect(joinRepetitions(vault, [answer, thought, paragraph])).toEqual([paragraph, thought]);
});

it("tells whose thoughts stand before older answers or within them, which are read once", async () => {
  const { addBlock, read } = await start();
  const chat = addBlock("Poems", { is_entry: 1 });
  const addTurn = (speaker: string, ...texts: readonly string[]) => {
    const metadata = JSON.stringify({
      shape: ["chat", "turn", "message", speaker],
      entity: { type: "Turn" },
    });
    // The message lacks the thought, as the pattern drops everything from the first "<" to the
    // last ">". Only the blocks below hold it, either apart from the answer or in one block with
    // it.
    const said = texts.join("").replace(/<.*>/, "");
    const container = addBlock(said, { container: chat, root_id: chat, ctime: 0, metadata });
    for (const text of texts) addBlock(text, { container, root_id: chat, ctime: 0 });
  };
  const thought = "<antThinking>A short one.</antThinking>";
  addTurn("user", "One about the sea?");
  addTurn("assistant", thought, "The sea is blue.");
  addTurn("user", "And the lake?");
  addTurn("assistant", `${thought}The lake is green.`);
  const { blocks } = (await read(chat)) as { blocks: { content: string }[] };
  expect(blocks.map(({ content }) => content)).toEqual([
    "Poems",
    "User: One about the sea?",
    `Assistant: ${thought}`,
    "The sea is blue.",
    "User: And the lake?",
    `Assistant: ${thought}The lake is green.`,
  ]);
});

it("begins a mail with who wrote to whom and when, and an appointment with its time and place", async () => {
  const { addBlock, read } = await start();
  const addEntry = (content: string, entity: object, original: object = {}) =>
    addBlock(content, { is_entry: 1, metadata: JSON.stringify({ entity, original }) });
  const readFirst = async (root: number) =>
    ((await read(root)) as { blocks: { content: string }[] }).blocks.map(({ content }) => content);

  // One more than the twenty addresses that are listed, so that the rest is summed up as "and 1
  // more".
  const to = Array.from({ length: 21 }, (_, index) => `a${index}@b.org`);
  const date = new Date(2024, 0, 5, 10).toISOString();
  const sent = { from: "ann@a.org", from_name: "'Ann Lee'", to, cc: ["bob@b.org"], date };
  const mail = addEntry("The roof", { type: "Email", properties: sent }, { labels: ["Inbox", "Spam"] });
  // The envelope repeats what the head of the mail says, so only one block may come back.
  addBlock("The roof", { container: mail, metadata: '{"processed_data":{"blockType":"email-envelope"}}' });
  expect(await readFirst(mail)).toEqual([
    [
      "From: Ann Lee (ann@a.org)",
      `To: ${to.slice(0, 20).join(", ")} and 1 more`,
      "Cc: bob@b.org",
      "Subject: The roof",
      "Date: 2024-01-05 10:00",
      "Folder: Inbox, Spam",
    ].join("\n"),
  ]);

  const appointment = { startDate: new Date(2024, 2, 12, 17).toISOString(), location: "Room 5" };
  const cancelled = addEntry("Canceled: Board", {
    type: "Email",
    properties: { from: "a@b.org", appointment },
  });
  const [invitation] = await readFirst(cancelled);
  // The pattern leaves open what stands around the hour and fixes only the day, the start and the
  // place.
  expect(invitation).toMatch(
    /\nSubject: Canceled: Board\nWhen: Tue, 12 March 2024.* 17:00 .*\nWhere: Room 5$/,
  );

  const [start_datetime, end_datetime] = [9, 10].map((hour) => new Date(2024, 2, 15, hour).toISOString());
  const properties = {
    start_datetime,
    end_datetime,
    location: "Main Street 5",
    description: "Bring the card",
  };
  const event = addEntry("Dentist", { type: "Event", properties }, { start: start_datetime });
  const [text] = await readFirst(event);
  // The description follows behind an empty line. What stands between the two hours and in the
  // brackets isn't fixed.
  expect(text).toMatch(
    /^Dentist\nWhen: Fri, 15 March 2024, 09:00.10:00 \(.+\)\nWhere: Main Street 5\n\nBring the card$/,
  );
});

it("tells only the user why there is no document", async () => {
  const { addBlock, addDatastore, notes, read } = await start();
  const open = addBlock("Open");
  const doomed = addBlock("Old", { datastore: addDatastore({ status: "deleting" }) });
  const secret = addBlock("Secret", { datastore: addDatastore({ ai_access: "denied" }) });
  const explain = async (rootId: number, caller?: Caller) =>
    ((await read(rootId, {}, caller)) as { limitations: string[] }).limitations;
  const ids = [open, secret, doomed, 999];
  const explainAll = (caller?: Caller) => Promise.all(ids.map((id) => explain(id, caller)));

  // The user can read what is closed to AI, and learns that a document is being deleted.
  expect(await explainAll()).toEqual([[], [], ["document-deleting"], ["root-not-found"]]);
  const missing = ["root-not-found"];
  // An agent gets the same reason for a closed document, one being deleted and an id that doesn't
  // exist. The user's own request through "mcp" is treated in the same way.
  expect(await explainAll(AGENT)).toEqual([[], missing, missing, missing]);
  expect(await explainAll({ ...USER, surface: "mcp" })).toEqual([[], missing, missing, missing]);
  const unavailable = ["document-unavailable"];
  expect(await explainAll(agentOf(notes))).toEqual([[], unavailable, unavailable, unavailable]);
  // The block that others can read is out of reach for an agent bound to another datastore, and
  // the reason is the same as for a missing one.
  expect(await explain(open, agentOf(77))).toEqual(unavailable);
  expect(await read(open, { vaultId: "vault-2b" })).toMatchObject({ limitations: ["vault-access-denied"] });
});
