import { expect, it } from "vitest";
import { agentContext } from "../../database/testing/test-contexts.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { type Caller, startVaultActions, VAULT } from "../block-navigation/testing/start-vault-actions.ts";
import { createVaultActions } from "../vault-query/create-vault-actions.ts";
import { createHydrationActions } from "../vault-query/hydration/create-hydration-actions.ts";

interface Answer {
  readonly hits?: readonly { readonly id: number }[];
  readonly blocks?: readonly { readonly id: number; readonly content: string }[];
  readonly summary?: { readonly total?: number };
}

/** A vault with a conversation, of which a project's search has found one message. */
async function startProject() {
  const vault = await startVaultActions((parts) => [
    ...createVaultActions(parts),
    ...createHydrationActions(parts),
  ]);
  const { addBlock, addDatastore } = vault;
  const chats = addDatastore({ name: "Chats" });
  const spoken = (name: string, id: string) => ({
    datastore: chats,
    source_uid: id,
    ctime: new Date(2024, 0, 5, 12).getTime(),
    metadata: JSON.stringify({
      shape: ["chat", "turn"],
      entity: { type: "Message", properties: { sender_name: name } },
    }),
  });
  const chat = addBlock("Harbour walk", { datastore: chats, is_entry: 1 });
  const inChat = { container: chat, root_id: chat };
  const question = addBlock("Where is the harbour?", { ...spoken("Ben", "a"), ...inChat, sequence: 1 });
  const answer = addBlock("The harbour is behind the mill", {
    ...spoken("Ann", "b"),
    ...inChat,
    sequence: 2,
  });
  const own = addDatastore({ name: "Own", source_domain: "project" });
  // Another source has a block of the same name.
  const twin = addBlock("A secret harbour", { source_uid: "b" });

  const project = addRow(vault.vault, "project", { datastore_id: own });
  const rule = addRow(vault.vault, "project_scope_rule", { project_id: project, rule_type: "saved_search" });
  const find = (block_source_uid: string) =>
    addRow(vault.vault, "project_scope_search_blocks", {
      project_id: project,
      search_rule_id: rule,
      datastore_id: chats,
      block_source_uid,
    });
  find("b");

  const ctx = agentContext("trusted", VAULT);
  ctx.updatePath("capabilities", "data", "datastoreScope", {
    source: "project",
    vaultId: VAULT,
    projectId: String(project),
    lockSource: "project-live",
    datastoreIds: [String(own)],
    searchRuleIds: [String(rule)],
  });
  const agent: Caller = { ctx, surface: "in-app" };
  const ask = async (action: string, input: object = {}) =>
    (await vault.ask(action, { vaultId: VAULT, ...input }, agent)) as Answer;
  return { ...vault, answer, ask, chat, chats, find, project, question, twin };
}

it("lets a project's assistant read what its searches have found, with whatever tool, and nothing around it", async () => {
  const { answer, ask, chat, chats, notes, question, twin, vault } = await startProject();
  const found = [{ id: answer, title: "Harbour walk", speaker: "Ann", documentId: chat }];
  expect((await ask("vault.search.lexical", { query: "harbour" })).hits).toMatchObject(found);
  const within = (...datastoreIds: number[]) => ({ predicates: [{ type: "datastore-in", datastoreIds }] });
  const search = (...ids: number[]) =>
    ask("vault.search.lexical", { query: "harbour", scope: within(...ids) });
  expect((await search(chats)).hits).toMatchObject(found);
  expect(await search(notes)).toContain(`There is no datastore ${notes} here.`);
  expect((await ask("vault.query.filter")).hits).toMatchObject(found);
  expect(await ask("vault.query.count", { filter: within(chats, notes) })).toMatchObject({
    summary: { total: 1, entries: 1 },
    limitations: [`datastore-not-found:${notes}`],
  });
  const inChat = { filter: { predicates: [{ type: "root-eq", rootId: chat }] } };
  expect((await ask("vault.query.filter", inChat)).hits).toMatchObject(found);
  expect((await ask("vault.aggregate.dimension", { dimension: "datastore" })).summary).toMatchObject({
    buckets: [{ key: String(chats), count: 1 }],
  });

  const ids = [chat, question, answer, twin];
  expect((await ask("block.hydrate.content", { ids })).hits).toMatchObject([{ id: answer }]);
  expect((await ask("block.hydrate.context", { ids: [answer] })).hits).toMatchObject([
    { id: answer, parent: null, siblings: [], children: [] },
  ]);
  expect((await ask("vault.getDocument", { rootId: chat })).blocks).toEqual([
    expect.objectContaining({
      id: answer,
      content: "Harbour walk, Ann, 2024-01-05 12:00: The harbour is behind the mill",
    }),
  ]);

  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", chats);
  expect((await ask("vault.search.lexical", { query: "harbour" })).hits).toEqual([]);
  expect((await ask("block.hydrate.content", { ids })).hits).toEqual([]);
  expect((await ask("vault.getDocument", { rootId: chat })).blocks).toEqual([]);
});

it("opens the text of what was found by its name, but no chat, nothing that it holds, and no source that was left out", async () => {
  const { addBlock, ask, chats, find, project, vault } = await startProject();
  const addEntry = (type: string) => {
    const metadata = JSON.stringify({ entity: { type } });
    const entry = addBlock("Cabin in Flåm", { datastore: chats, source_uid: type, is_entry: 1, metadata });
    const inEntry = { datastore: chats, container: entry, root_id: entry };
    addBlock("The key is under the barrel", { ...inEntry, sequence: 1 });
    addBlock("Map of Flåm", { ...inEntry, sequence: 2, is_entry: 1 });
    find(type);
    return entry;
  };
  const mail = addEntry("Email");
  const chat = addEntry("Conversation");
  const read = async (rootId: number) =>
    (await ask("vault.getDocument", { rootId })).blocks?.map(({ content }) => content);
  const name = expect.stringMatching(/^Cabin in Flåm, .*: Cabin in Flåm$/);
  expect(await read(mail)).toEqual([name, "The key is under the barrel"]);
  const { hits } = await ask("vault.search.lexical", { query: "barrel" });
  expect(hits).toMatchObject([{ documentId: mail }]);
  expect(await read(hits![0]!.id)).toEqual([expect.stringMatching(/: The key is under the barrel$/)]);
  expect(await read(chat)).toEqual([name]);
  const properties = { start_datetime: "2024-01-05T12:00:00Z", description: "Seat 12A" };
  const metadata = JSON.stringify({ entity: { type: "Event", properties } });
  const train = addBlock("Train", { datastore: chats, source_uid: "train", is_entry: 1, metadata });
  find("train");
  expect(await read(train)).toEqual([expect.stringMatching(/^Train\n(.*\n)*Seat 12A$/)]);

  const leftOut = { rule_type: "datastore", action: "exclude", target_id: String(chats) };
  addRow(vault, "project_scope_rule", { project_id: project, ...leftOut });
  expect(await read(mail)).toEqual([name]);
});

it("says that a text goes on only where the reader may read on", async () => {
  const { addBlock, answer, ask, chat, chats, find } = await startProject();
  const inAnswer = { datastore: chats, container: answer, root_id: chat, is_entry: 0, is_boundary: 0 };
  for (let sequence = 0; sequence < 30; sequence += 1) {
    addBlock(`Paragraph ${sequence}`, { ...inAnswer, sequence, source_uid: `paragraph-${sequence}` });
  }
  const read = async () => (await ask("block.hydrate.content", { ids: [answer] })).hits?.[0];
  expect(await read()).not.toHaveProperty("goesOn");
  find("paragraph-29");
  expect(await read()).toHaveProperty("goesOn", true);
});
