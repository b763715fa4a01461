/*
 * Puts questions to the navigation actions and compares the answers, for a person as well as for
 * AI callers. The tests start a vault of their own, fill it through addBlock and addDatastore, and
 * send their questions by action name with ask, whose last argument is the caller. The last test
 * builds BlockNavigationService directly, because it has to swap the context service and choose
 * the vault id.
 */
import { expect, it } from "vitest";
import { userContext } from "../../database/testing/test-contexts.ts";
import { BlockNavigationService } from "./block-navigation-service.ts";
import { createNavigationActions } from "./create-navigation-actions.ts";
import { AGENT, agentOf, startVaultActions, USER, VAULT } from "./testing/start-vault-actions.ts";

const start = () => startVaultActions(createNavigationActions);

it("tells what blocks are, and nothing of those that the caller may not see", async () => {
  const { addBlock, addDatastore, ask, notes } = await start();
  const details = { original: { raw: 1 }, component_entities: [1, 2, 3], title: "Plan" };
  // Cutting the first character of the stringified details drops their opening brace, so that they
  // follow the deep field within a single object. Its 9999 levels exceed the 200 that
  // isDeeplyNested lets pass, and that field alone may be left out: the title and the entities
  // still have to arrive.
  const metadata = `{"deep":${"[".repeat(9999)}${"]".repeat(9999)},${JSON.stringify(details).slice(1)}`;
  // The emoji takes two UTF-16 units, so the text is 2001 long and a cut at 2000 would split the
  // pair. The expected content therefore ends after 1999 letters.
  const long = addBlock(`${"a".repeat(1999)}😀`, { metadata, ctime: 0, mtime: 1000 });
  const child = addBlock("Child", { container: long, root_id: long, metadata: "{" });
  const doomed = addBlock("Old", { datastore: addDatastore({ status: "deleting" }) });
  const secrets = addDatastore({ ai_access: "denied" });
  const secret = addBlock("Secret", { datastore: secrets });
  // Both lists of the answer follow this order: long, secret, child among the blocks, doomed and
  // 999 in notFound. A block whose datastore is being deleted counts as not found even for the
  // user.
  const blockIds = [doomed, 999, long, secret, child];
  const read = (caller = USER) =>
    ask("navigation.blockDetails", { blockIds, componentEntitiesLimit: 2 }, caller);

  const ofUser = await read();
  expect(ofUser).toMatchObject({
    blocks: [
      {
        id: long,
        content: "a".repeat(1999),
        datastoreName: "Notes",
        hasParent: false,
        parentId: null,
        createdAt: "1970-01-01T00:00:00.000Z",
        modifiedAt: "1970-01-01T00:00:01.000Z",
        meta: { title: "Plan", component_entities: [1, 2], component_entities_total: 3 },
      },
      { id: secret },
      { id: child, hasParent: true, parentId: long, rootId: long, meta: {} },
    ],
    notFound: [doomed, 999],
  });
  const withoutSecret = { blocks: [{ id: long }, { id: child }], notFound: [doomed, 999, secret] };
  expect(await read(AGENT)).toMatchObject(withoutSecret);
  // The surface alone makes the difference here: the same user coming through MCP is answered like
  // an agent.
  expect(await read({ ...USER, surface: "mcp" })).toMatchObject(withoutSecret);
  expect(await read(agentOf(notes))).toMatchObject(withoutSecret);
  expect(await read(agentOf(999))).toEqual({ blocks: [], notFound: blockIds });
});

it("looks around a block", async () => {
  const { addBlock, addDatastore, ask } = await start();
  const top = addBlock("# Top\nText", { sequence: 2 });
  const middle = addBlock("Middle", { container: top });
  // Twenty-one leaves are one more than an answer lists, which sets truncated for the children of
  // middle. Their sequence falls as the index rises, from 30 for Leaf 0 to 10 for Leaf 20, so the
  // first one added stands last.
  const siblings = Array.from({ length: 21 }, (_, index) =>
    addBlock(`Leaf ${index}`, { container: middle, sequence: 30 - index }),
  );
  const [last = 0] = siblings;
  const neighbour = addBlock("Neighbour", { sequence: 1 });
  addBlock("Elsewhere", { datastore: addDatastore() });
  const look = async (blockId: number, direction: string, maxDepth = 1) => {
    const answer = (await ask("navigation.blockHierarchy", { blockId, direction, maxDepth })) as {
      relatedBlocks: { id: number; relationship: string; depth: number }[];
      truncated: boolean;
    };
    return [
      ...answer.relatedBlocks.map(({ id, relationship, depth }) => [id, relationship, depth]),
      answer.truncated,
    ];
  };

  expect(await look(middle, "parent")).toEqual([[top, "parent", 1], false]);
  expect(await look(top, "parent")).toEqual([false]);
  expect(await look(top, "siblings")).toEqual([[neighbour, "sibling", 0], false]);
  const inOrder = siblings.toReversed();
  expect(await look(middle, "children")).toEqual([
    ...inOrder.slice(0, 20).map((id) => [id, "child", 1]),
    true,
  ]);
  // Nothing follows the last leaf, so roomBeside gives the side before it all 20 places, and 20 +
  // 0 siblings leave nothing out.
  expect(await look(last, "siblings")).toEqual([
    ...inOrder.slice(0, 20).map((id) => [id, "sibling", 0]),
    false,
  ]);
  // With one step allowed, middle is the last ancestor found and is called the root although top
  // lies above it; its container sets truncated. Three steps reach top, which has no container, so
  // the walk ends after two.
  expect(await look(last, "ancestors")).toEqual([[middle, "root-ancestor", 1], true]);
  expect(await look(last, "ancestors", 3)).toEqual([
    [middle, "ancestor", 1],
    [top, "root-ancestor", 2],
    false,
  ]);
  expect(await ask("navigation.blockHierarchy", { blockId: middle, direction: "parent" })).toMatchObject({
    rootBlock: { id: middle, title: "Middle", hasParent: true, parentId: top },
    relatedBlocks: [{ title: "Top", excerpt: "# Top Text", datastoreName: "Notes" }],
  });
});

it("lists the siblings that stand next to a block", async () => {
  const { addBlock, addDatastore, ask } = await start();
  const chat = addBlock("Chat", { datastore: addDatastore() });
  const shape = ["chat", "turn", "message", "group"];
  // Sequence and ctime are equal throughout, so the order rests on other columns: the id inside
  // the chat, mtime at the top of the datastore. Both rise with the index.
  const say = (index: number, container: number | null) => {
    const entity = { type: "Message", properties: { sender_name: index % 2 ? "Ann" : "Bob" } };
    const metadata = JSON.stringify({ shape, entity });
    return addBlock(`Message ${index}`, { container, sequence: 0, mtime: index, ctime: 0, metadata });
  };
  for (const container of [chat, null]) {
    const messages = Array.from({ length: 40 }, (_, index) => say(index, container));
    const look = async (index: number) => {
      const question = { blockId: messages[index], direction: "siblings" };
      const { relatedBlocks } = (await ask("navigation.blockHierarchy", question)) as {
        relatedBlocks: { id: number; distance: number; speaker: string }[];
      };
      expect(relatedBlocks.find(({ distance }) => distance === 1)?.speaker).toBe(index % 2 ? "Bob" : "Ann");
      return relatedBlocks.map(({ id, distance }) => [messages.indexOf(id), distance]);
    };
    // The 21 places include the block itself, at distance 0, which is filtered out to leave the 20
    // listed.
    const around = (index: number, first: number) =>
      Array.from({ length: 21 }, (_, place) => [first + place, first + place - index]).filter(
        ([, distance]) => distance !== 0,
      );
    // Message 20 has 20 before it and 19 after it, enough on both sides, so each side gets 10:
    // messages 10 to 19 and 21 to 30.
    expect(await look(20)).toEqual(around(20, 10));
    expect(await look(3)).toEqual(around(3, 0));
    // Two messages come after message 37, so 20 - 2 = 18 are listed before it, from 19 to 36.
    expect(await look(37)).toEqual(around(37, 19));
  }
});

it("tells an answer from the blocks in which it goes on, without those that are closed to the reader", async () => {
  const { addBlock, addDatastore, ask } = await start();
  const secrets = addDatastore({ ai_access: "denied" });
  const chat = addBlock("Sorting");
  const shape = ["chat", "turn", "message"];
  const say = (role: string, text: string) => {
    const metadata = JSON.stringify({ shape: [...shape, role], entity: { type: "Turn", subtype: role } });
    return addBlock(text, { container: chat, metadata });
  };
  const question = say("user", "How do I sort?");
  const answer = say("assistant", "Like this:");
  const parts = ["Like this:", "sorted(items)", "It returns a new list."];
  // The first part repeats the answer's own text, which the expected excerpt and content hold just
  // once.
  for (const [sequence, text] of parts.entries()) addBlock(text, { container: answer, sequence });
  // Closed to AI, this part must be missing from what the agent reads, though it hangs below the
  // same answer.
  addBlock("From your diary", { container: answer, sequence: 4, datastore: secrets });
  const later = say("user", "Thanks");

  const look = (blockId: number, direction: string) =>
    ask("navigation.blockHierarchy", { blockId, direction }, AGENT);
  expect(await look(question, "siblings")).toMatchObject({
    relatedBlocks: [
      { id: answer, title: "Like this:", excerpt: "Like this: sorted(items) It returns a new list." },
      { id: later, excerpt: "Thanks" },
    ],
  });
  // Its messages have texts of their own.
  expect(await look(chat, "children")).toMatchObject({ rootBlock: { excerpt: "Sorting" } });
  const details = { blockIds: [answer] };
  const { blocks } = (await ask("navigation.blockDetails", details, AGENT)) as { blocks: object[] };
  expect(blocks).toMatchObject([{ content: parts.join("\n\n") }]);
  expect(blocks).not.toMatchObject([{ rest: expect.anything() }]);

  // These 4000 characters exceed both the 2000 of the details and the 200 of an excerpt. The text
  // is put together from blocks below the answer, so rest is "below" and not "here".
  addBlock("x ".repeat(2000), { container: answer, sequence: 5 });
  expect(await ask("navigation.blockDetails", details, AGENT)).toMatchObject({ blocks: [{ rest: "below" }] });
  expect(await look(question, "siblings")).toMatchObject({
    relatedBlocks: [{ excerpt: expect.stringMatching(/ x…$/) }, {}],
  });
});

it("tells of each paragraph whose words it holds", async () => {
  const { addBlock, ask } = await start();
  const entity = { type: "Email", properties: { from: "ann@a.org" } };
  const mail = addBlock("The roof", { metadata: JSON.stringify({ entity }) });
  // Neither paragraph has metadata; the speaker comes from the mail above them. The second
  // consists of a name only and is still told as the words of the sender.
  const [first] = ["It leaks.", "Ann"].map((text) => addBlock(text, { container: mail }));
  expect(await ask("navigation.blockHierarchy", { blockId: first, direction: "siblings" })).toMatchObject({
    rootBlock: { speaker: "ann@a.org" },
    relatedBlocks: [{ excerpt: "Ann", speaker: "ann@a.org" }],
  });
});

it("finds the block that an address names, in the active vault only", async () => {
  const { addBlock, addDatastore, ask } = await start();
  const top = addBlock("Top");
  const block = addBlock("Block", { container: top });
  const child = addBlock("Child", { container: block });
  const secret = addBlock("Secret", { datastore: addDatastore({ ai_access: "denied" }) });
  const find = (uri: string, details: object = {}, caller = USER) =>
    ask("navigation.getBlockContext", { uri, ...details }, caller);
  const found = {
    block: { id: block, parentId: top },
    parent: { id: top },
    children: [{ id: child }],
    notFound: false,
  };

  expect(await find(`kestrune://block/${block}`)).toMatchObject(found);
  // Letter case and prefix don't count when an address names its vault, as namesVault evens out
  // both.
  expect(await find(`kestrune://vault/1A/block/${block}`)).toMatchObject(found);
  expect(await find(`kestrune://block/${block}`, { contextDepth: 0 })).toMatchObject({
    parent: null,
    children: [],
  });
  const nothing = { block: null, parent: null, children: [], notFound: true };
  // Another vault, an unknown id, other kinds of address and a malformed id all get the same
  // answer instead of an error. The uri goes to expect as its message, which tells the failing
  // one.
  for (const uri of [`vault/vault-2b/block/${block}`, "block/999", "block/uid/a", "datastore/1", "block/x"]) {
    expect(await find(`kestrune://${uri}`), uri).toEqual(nothing);
  }
  expect(await find(`kestrune://block/${secret}`)).toMatchObject({ notFound: false });
  expect(await find(`kestrune://block/${secret}`, {}, AGENT)).toEqual(nothing);
});

it("answers nothing where there is no vault or no user", async () => {
  const { addBlock, parts } = await start();
  const block = addBlock("Block");
  const reader = { isForAi: false };
  const navigation = new BlockNavigationService(parts);
  expect(await navigation.getBlockContent([block], VAULT, reader)).toMatchObject({
    rows: [{ content: "Block" }],
  });
  expect(await navigation.getBlockDetails([5], "", reader)).toEqual({ blocks: [], notFound: [5] });
  // The first context service fails for want of a user, the second gives the context of another
  // vault. In both cases the service has to answer without throwing and without the block's text,
  // even though the block exists.
  const unreachable = [
    { ...parts, contextService: { getActiveUserContext: async () => Promise.reject(new Error("Nobody")) } },
    { ...parts, contextService: { getActiveUserContext: async () => userContext("vault-2b") } },
  ];
  for (const doors of unreachable) {
    const closed = new BlockNavigationService(doors);
    expect(await closed.getBlockDetails([block], VAULT, reader)).toEqual({ blocks: [], notFound: [block] });
    expect(await closed.getBlockContent([block], VAULT, reader)).toEqual({ rows: [], parseErrors: [] });
    expect(await closed.getBlockHierarchy(block, "parent", 1, VAULT, reader)).toMatchObject({
      rootBlock: { excerpt: "[No vault context available]", datastoreName: "Unknown" },
    });
  }
});
