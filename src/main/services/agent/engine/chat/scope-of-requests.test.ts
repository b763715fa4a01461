/*
 * Runs whole chats against a model service that records its requests, and searches the sent text
 * for what the scope of a conversation has to keep out. startReading puts one entry of the notes
 * and one of the diary into a collection; the words "in the notes" and "in the diary" then show
 * which of them reached the model. The other tests look for the names of a project's sources and
 * for the tools on offer.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { DatabaseAPI } from "../../../../database/database-api.ts";
import { appContext, userContext } from "../../../../database/testing/test-contexts.ts";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { VAULT } from "../../../block-navigation/testing/start-vault-actions.ts";
import { CollectionService } from "../../../collections/collection-service.ts";
import { VaultReaders } from "../../../data-grid/reader/vault-readers.ts";
import { startProjects } from "../../../projects/testing/start-projects.ts";
import { provideDatabases } from "../../attachments/testing/provide-databases.ts";
import { lockThreadScope } from "../../memory/scope/lock-thread-scope.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { ModelRequest } from "../../testing/model-services.ts";
import { openAttachmentServices } from "./testing/open-attachment-services.ts";
import { startChats } from "./testing/start-chats.ts";

const CLAUDE = { modelId: "anthropic/claude-sonnet-4-6" };

/** A conversation about a collection that holds an entry of the notes and one of the diary. */
async function startReading() {
  // Assigned only further down: the service needs the dbInfra that startChats returns, while
  // startChats already wants the provider. The function reads the variable when it is called.
  let collections: CollectionService | undefined;
  const chats = await startChats({ openAttachmentServices, collectionServiceProvider: () => collections });
  const { addBlock, addDatastore, vault, parts, threadManager, threadId, services } = chats;
  provideDatabases(parts.dbInfra);
  const readers = new VaultReaders();
  onTestFinished(() => readers.shutdown());
  const contextService = { getActiveUserContext: async () => userContext(VAULT) };
  collections = new CollectionService({ contextService, dbInfra: parts.dbInfra, readers });

  // A datasource of its own lets a limit by datasource part the diary from the notes, as one by
  // datastore does.
  const diary = addDatastore({ datasource: addRow(vault, "datasource", { name: "diary" }) });
  // The note is 22 + 200 × 11 = 2222 characters long, so that only a part of it goes into the
  // request. The ctimes 5 and 50 lie inside and outside the time range from 1 to 10.
  const entries = {
    note: addBlock(`A kestrel in the notes${", on a mast".repeat(200)}`, { source_uid: "note", ctime: 5 }),
    secret: addBlock("A kestrel in the diary", { source_uid: "secret", ctime: 50, datastore: diary }),
  };
  const created = await collections.createWithItems(VAULT, {
    name: "Birds",
    orderedBlockUids: ["note", "secret"],
  });
  if (!created.success) throw new Error(created.error);
  await threadManager.updateMetadata(threadId, { collectionGuid: created.collection.guid });
  // One search, then the answer: once a tool_result has been sent, or where no tools are offered,
  // the reply is plain text and asks for no further call.
  services.reply = ({ sent, body }) =>
    body.tools && !sent.includes("tool_result")
      ? { calls: [{ name: "vault_search_lexical", input: { query: "kestrel" } }] }
      : { text: "Done." };
  return { ...chats, entries };
}

type Reading = Awaited<ReturnType<typeof startReading>>;

// inCollection tells whether the note is in the first request already, byTools whether a search
// adds it to the second. Neither entry is given a tag, so the limit by tags leaves nothing of the
// collection.
it.each<[string, (ids: Reading) => ScopeParams, inCollection: boolean, byTools: boolean]>([
  ["datastores", ({ notes }) => ({ datastoreIds: [notes] }), true, true],
  ["datasources", ({ datasource }) => ({ datasourceIds: [datasource] }), true, true],
  ["a time", () => ({ timeRange: { start: 1, end: 10 } }), true, false],
  ["tags", () => ({ tagIds: [1] }), false, false],
])(
  "no request to a model leaves the scope of its conversation: %s",
  async (_case, toScope, inCollection, byTools) => {
    const reading = await startReading();
    const { ask, say, services, threadId, threadManager, entries } = reading;
    await lockThreadScope(threadManager, threadId, toScope(reading));
    // Too much was said for a model to read it all: it is asked for a summary as well.
    await say(90_000, 90_000, 90_000, 10);
    await ask("Where is it?", CLAUDE);
    const attach = (blockId: number) => ({
      ...CLAUDE,
      attachmentRefs: [{ type: "block" as const, blockId }],
    });
    // The attached entry lies outside the scope in each case, so the question may be refused. What
    // matters here is only what was sent.
    await ask("And here?", attach(entries.secret)).catch(() => {});
    const isSummary = ({ body }: ModelRequest) => !body.tools;
    // The summary may be asked for after the answer has ended. Without the wait, the check for the
    // diary could run before that request is there.
    await vi.waitFor(() => expect(services.requests.some(isSummary)).toBe(true));

    expect(services.requests.flatMap(({ sent }) => sent.match(/.{0,90}in the diary/) ?? [])).toEqual([]);
    const [first, second] = services.requests.filter((request) => !isSummary(request));
    expect(first?.sent.includes("in the notes")).toBe(inCollection);
    // Splitting gives one part more than there are matches: two mentions count as 3. That doesn't
    // disturb the comparison, as both requests have the surplus. A missing request counts as 0.
    const countNotes = (request: ModelRequest | undefined) => request?.sent.split("in the notes").length ?? 0;
    expect(countNotes(second) > countNotes(first)).toBe(byTools);
    expect(first?.sent.includes("Only a part stands here")).toBe(inCollection);
    expect(first?.sent.includes("To read the rest: vault.getDocument")).toBe(byTools);
    expect(first?.sent.includes("this limit keeps you from looking")).toBe(!byTools);
  },
);

it("no request names a source of the project that its conversation leaves out", async () => {
  const { subsystem, addProject, addDatastore, service, vault } = await startProjects();
  const container = DIContainer.getInstance();
  container.rebind(ServiceTokens.ProjectSubsystem, subsystem, { type: "singleton" });
  const projectId = await addProject("Birds");
  const notes = addDatastore("Notes of herons");
  // Both datastores are included in the project, so only datasourceIds can keep the diary out.
  for (const targetId of [notes, addDatastore("Diary of herons")]) {
    const rule = { projectId, ruleType: "datastore", action: "include", targetId: String(targetId) } as const;
    await service.addScopeRule(VAULT, rule);
  }
  const database = new DatabaseAPI(appContext(), container.resolve(ServiceTokens.DatabaseInfra));
  const { ask, services } = await startChats({ database });
  const sql = "SELECT datasource FROM datastore WHERE _id = ?";
  const datasourceIds = [vault.get<{ datasource: number }>(sql, notes)!.datasource];
  await ask("Where are they?", { scopeParams: { projectId, datasourceIds } });
  // Shows that sources are named at all. Otherwise the next check would also pass on a request
  // that names none.
  expect(services.requests[0]?.sent).toContain("Notes of herons");
  expect(services.requests[0]?.sent).not.toContain("Diary of herons");
});

it("a model hears of no tool that could only refuse it", async () => {
  const { ask, notes, services, threadId, threadManager } = await startChats();
  // The dots stand for any character, so vault_cite is found as well as vault.cite. Without a
  // match the result is null, not an empty list.
  const findLookups = () => services.requests.at(-1)!.sent.match(/vault.(?:refineSearch|get.byIds|cite)\b/g);
  await ask("Where is it?", CLAUDE);
  expect(findLookups()).not.toBeNull();
  await lockThreadScope(threadManager, threadId, { datastoreIds: [notes] });
  await ask("And here?", CLAUDE);
  expect(findLookups()).toBeNull();
  expect(services.requests.at(-1)!.sent).toContain("vault_search_lexical");
});
