import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { expect, it, onTestFinished, vi } from "vitest";
import { z } from "zod";
import { MCP_READ_PRESET, MCP_WRITE_PRESET } from "../../../../shared/actions/capability-presets.ts";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import {
  MCP_BRIDGE_FLAG,
  McpBridgeEventType,
  McpBridgeIpcChannel,
} from "../../../../shared/channels/mcp-bridge.ts";
import { BridgeClient } from "../../../mcp-bridge/bridge-client.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { testAction } from "../action-registry/testing/test-action.ts";
import { createFidelityActions } from "../fidelity/create-fidelity-actions.ts";
import { getFlagCache } from "../settings/flag-cache.ts";
import { createVaultActions } from "../vault-query/create-vault-actions.ts";
import {
  connectClient,
  connectToSocket,
  FOREIGN_VAULT,
  OTHER_VAULT,
  startBridge,
  VAULT,
} from "./testing/start-bridge.ts";

const textOf = async (answer: ReturnType<Client["callTool"]>) => {
  const { content, isError = false } = await answer;
  const [{ text }] = content as [{ text: string }];
  return { text, isError };
};

it("shows an AI program what is open to it, and nothing else", async () => {
  const { addBlock, bridge, vaults } = await startBridge(createVaultActions);
  const note = addBlock(VAULT, "A <b>kestrel</b> in the notes", { name: "Notes" });
  const secret = addBlock(VAULT, "A kestrel in the diary", { name: "Diary", ai_access: "denied" });
  addBlock(FOREIGN_VAULT, "Somebody’s kestrel", { name: "Theirs" });
  const client = await connectClient(bridge, "Claude");
  await client.ping();
  const names = (await client.listTools()).tools.map(({ name }) => name);
  expect(names).toContain("vault_search_lexical");

  const search = (input: object) =>
    textOf(client.callTool({ name: "vault_search_lexical", arguments: { query: "kestrel", ...input } }));
  const { text } = await search({});
  expect(text).toContain("&lt;b&gt;kestrel&lt;/b&gt; in the notes");
  expect(text).not.toContain("diary");
  const whole = await client.callTool({ name: "vault_search_lexical", arguments: { query: "kestrel" } });
  expect(JSON.stringify(whole)).not.toContain("<b>");
  for (const vaultId of [FOREIGN_VAULT, OTHER_VAULT]) {
    expect((await search({ vaultId })).text).toContain("Projected 0 source(s)");
  }

  const { resources } = await client.listResources();
  expect(resources.map(({ name }) => name)).toEqual(["Notes"]);
  const read = async (uri: string) => {
    const { contents } = await client.readResource({ uri });
    return (contents[0] as { text: string }).text;
  };
  expect(await read(resources[0]!.uri)).toContain('"name": "Notes"');
  expect(await read("kestrune://datasource/My%20files")).toContain('"name": "My files"');
  expect(await read(`kestrune://block/${note}`)).toBe("A &lt;b&gt;kestrel&lt;/b&gt; in the notes");
  const add = (content: string) =>
    addRow(vaults.vault(VAULT), "block", { container: note, datastore: 1, content });
  add("It is hovering.");
  expect(await read(`kestrune://block/${note}`)).toContain("in the notes\n\nIt is hovering.");
  add("It hovers on. ".repeat(2000));
  const rest = `[Only a part stands here. To read the rest: vault.getDocument, rootId ${note}, offset 2.]`;
  expect((await read(`kestrune://block/${note}`)).endsWith(`\n\n${rest}`)).toBe(true);
  const closed = [`block/${secret}`, "datastore/2", `vault/${FOREIGN_VAULT}/block/1`, "nothing/1"];
  for (const uri of closed) await expect(read(`kestrune://${uri}`)).rejects.toThrow("internal error");
  expect(bridge.handleGetStatus()).toMatchObject({ isRunning: true, clients: [{ name: "Claude" }] });
});

it("has an AI program’s changes wait for the user, who learns which program it is", async () => {
  const sent: string[] = [];
  const send = defineAction({
    ...MCP_WRITE_PRESET,
    id: "letter.send",
    name: "Send Letter",
    description: "Send a letter",
    domain: "letter",
    inputSchema: z.object({ to: z.string() }),
    outputSchema: z.object({}),
    hitl: { agent: "required" },
    execute: async ({ to }) => {
      sent.push(to);
      return {};
    },
  });
  const { answer, bridge, onQuestion } = await startBridge(() => [send]);
  const questions: HITLRequest[] = [];
  onQuestion((question) => {
    questions.push(question);
    return answer(question, questions.length > 1, { comment: "Bo must not know" });
  });
  const client = await connectClient(bridge, "“Claude”\u2028");
  const call = (to: string) => textOf(client.callTool({ name: "letter_send", arguments: { to } }));
  const refused = await call("Bo");
  expect(refused).toMatchObject({ isError: true, text: expect.stringContaining("denied") });
  expect(refused.text).not.toContain("Bo");
  expect(await call("Cy")).toEqual({ isError: false, text: "{}" });
  expect(sent).toEqual(["Cy"]);
  expect(questions[0]?.requestedBy.actorName).toBe("The program “Claude”");
});

it("lets all AI programs together ask ten questions, and withdraws those of one that has left", async () => {
  const allowed = Promise.withResolvers<void>();
  const sent: string[] = [];
  const send = defineAction({
    ...MCP_WRITE_PRESET,
    id: "letter.send",
    name: "Send Letter",
    description: "Send a letter",
    domain: "letter",
    inputSchema: z.object({ to: z.string() }),
    outputSchema: z.object({}),
    hitl: { agent: "required" },
    execute: async ({ to }) => {
      await allowed.promise;
      sent.push(to);
      return {};
    },
  });
  const { answer, bridge, manager } = await startBridge(() => [send]);
  const open = () => manager.getPendingRequestsForActor("user-1");
  const ask = (client: Client, to: string) =>
    textOf(client.callTool({ name: "letter_send", arguments: { to } }));
  const askOften = (client: Client, count: number) =>
    Array.from({ length: count }, (_, index) => ask(client, `${index}`).catch(() => undefined));

  const eager = await connectClient(bridge, "Eager");
  const patient = await connectClient(bridge, "Patient");
  void askOften(patient, 1);
  await vi.waitFor(async () => expect(await open()).toHaveLength(1));
  const refusals = new Set<unknown>();
  for (const call of askOften(eager, 50)) void call.then((refusal) => refusals.add(refusal?.text));
  await vi.waitFor(async () => expect(await open()).toHaveLength(10));
  await vi.waitFor(() => expect(refusals.size).toBe(1));
  const refused = { isError: true, text: "Too many questions are open. Wait until the user has answered." };
  expect(await ask(patient, "Bo")).toEqual(refused);

  const [latest] = await open();
  await answer(latest!, true);
  await eager.close();
  await vi.waitFor(async () => expect(await open()).toHaveLength(1));
  expect(await open()).toMatchObject([{ requestedBy: { actorName: "The program “Patient”" } }]);
  // What the user has allowed is done all the same.
  allowed.resolve();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  void askOften(patient, 12);
  await vi.waitFor(async () => expect(await open()).toHaveLength(10));
});

it("searches and lists one vault after the other", async () => {
  const { addBlock, bridge, vaults } = await startBridge();
  for (let count = 0; count < 2; count += 1) addBlock(VAULT, "kestrel");
  for (let count = 0; count < 5; count += 1) addBlock(OTHER_VAULT, "kestrel", { name: `D${count}` });
  addBlock(OTHER_VAULT, "kestrel", { ai_access: "denied" });
  const socket = await connectToSocket(bridge);
  const ask = (method: string, payload: object) => socket.request(method, payload) as Promise<never>;

  const search = async (payload: object) => {
    const { results, nextCursor } = await ask("bridge.search", { query: "kestrel", ...payload });
    return [(results as unknown[]).length, nextCursor];
  };
  expect(await search({ limit: 3 })).toEqual([3, `${OTHER_VAULT}:1`]);
  expect(await search({ limit: 3, cursor: `${OTHER_VAULT}:1` })).toEqual([3, `${OTHER_VAULT}:4`]);
  expect(await search({ limit: 3, cursor: `${OTHER_VAULT}:4` })).toEqual([1, undefined]);
  expect(await search({ limit: 2 })).toEqual([2, `${OTHER_VAULT}:0`]);
  expect(await search({ projectId: 7 })).toEqual([0, undefined]);

  const datastore = vaults.vault(VAULT).get<{ _id: number }>("SELECT _id FROM datastore")!._id;
  for (const status of ["active", "archived"]) {
    vaults
      .vault(VAULT)
      .run(
        "INSERT INTO project (guid, name, status, datastore_id, ctime, mtime) VALUES (?, ?, ?, ?, 1, 1)",
        status,
        status,
        status,
        datastore,
      );
  }
  const titles: string[] = [];
  let cursor: string | undefined;
  do {
    const page = await ask("bridge.resource.list", { limit: 3, ...(cursor && { cursor }) });
    const { resources, nextCursor } = page as { resources: { title: string }[]; nextCursor?: string };
    titles.push(...resources.map(({ title }) => title));
    cursor = nextCursor;
  } while (cursor);
  expect(titles).toHaveLength(9);
  expect(titles.slice(2, 5)).toEqual(["active", "archived", "D0"]);

  const projects = async (payload: object) => {
    const { projects: found } = await ask("bridge.project.list", payload);
    return (found as { name: string }[]).map(({ name }) => name);
  };
  expect(await projects({})).toEqual(["active"]);
  expect(await projects({ status: "all" })).toEqual(["active", "archived"]);
  expect(await projects({ status: "all", vaultId: FOREIGN_VAULT })).toEqual([]);
});

it("searches within a project, but for what is closed to the AI", async () => {
  const { addBlock, bridge, vaults } = await startBridge();
  const blocks = ["own", "found", "outside", "closed"].map((word) =>
    addBlock(VAULT, `A kestrel, ${word}`, { ai_access: word === "closed" ? "denied" : "allowed" }),
  );
  const vault = vaults.vault(VAULT);
  const rows = blocks.map(
    (id) =>
      vault.get<{ uid: string; datastore: number }>(
        "SELECT source_uid AS uid, datastore FROM block WHERE _id = ?",
        id,
      )!,
  );
  const project = addRow(vault, "project", { guid: "birds", datastore_id: rows[0]!.datastore });
  const rule = addRow(vault, "project_scope_rule", { project_id: project });
  for (const { uid, datastore: datastore_id } of [rows[1]!, rows[3]!]) {
    const found = { project_id: project, datastore_id, block_source_uid: uid, search_rule_id: rule };
    addRow(vault, "project_scope_search_blocks", found);
  }
  const socket = await connectToSocket(bridge);
  for (const projectId of [project, "birds"]) {
    const answer = await socket.request("bridge.search", { query: "kestrel", projectId });
    const { results } = answer as { results: { title: string }[] };
    expect(results.map(({ title }) => title).sort()).toEqual(["A kestrel, found", "A kestrel, own"]);
  }
});

it("gives parts of documents and reports on imports only of what is open to the AI", async () => {
  const report = { datastoreGuid: "notes", overallGrade: "A" };
  const datastores = {
    findDatastoreOpenToAi: async (_vaultId: string, { value }: { value: unknown }) =>
      value === "notes" ? 1 : null,
  };
  const { addBlock, bridge, vaults } = await startBridge(() =>
    createFidelityActions(
      { handleGetFidelityReport: ({ datastoreGuid }) => ({ result: { ...report, datastoreGuid } }) as never },
      datastores as never,
    ).map((action) => ({ ...action, outputSchema: z.any() })),
  );
  const note = addBlock(VAULT, "Ferries");
  // Texts are written for readers, who see where a bookmark leads.
  const entity = { type: "Bookmark", properties: { url: "https://ferry.example.org/" } };
  vaults.vault(VAULT).run("UPDATE block SET metadata = ? WHERE _id = ?", JSON.stringify({ entity }), note);
  const secret = addBlock(VAULT, "A secret", { ai_access: "denied" });
  const draft = addBlock(VAULT, "A draft", { source_domain: "project" });
  const socket = await connectToSocket(bridge);
  const slice = (targetBlockId: unknown, database = "1a") =>
    socket.request("bridge.document.getBoundedSlice", { database, targetBlockId, limit: 1e9 });
  const content = "Ferries\nhttps://ferry.example.org/";
  expect(await slice(note)).toMatchObject({ targetBlock: { content }, blocks: [{ content }], totalCount: 1 });
  expect(await slice(draft)).toMatchObject({ targetBlock: { content: "A draft" } });
  expect(await socket.request("bridge.search", { query: "draft" })).toEqual({ results: [] });
  const nothing = { targetBlock: null, blocks: [], totalCount: 0, hasMore: false, nextOffset: null };
  for (const id of [secret, "x"]) expect(await slice(id)).toEqual(nothing);
  await expect(slice(note, FOREIGN_VAULT)).rejects.toThrow("internal error");

  const read = async (vaultId: string, guid: string) => {
    const uri = `kestrune://fidelity/${vaultId}/${guid}`;
    const { content } = (await socket.request("bridge.resource.read", { uri })) as { content: string };
    return JSON.parse(content);
  };
  expect(await read(VAULT, "notes")).toEqual(report);
  for (const [vaultId, guid] of [
    [VAULT, "diary"],
    [FOREIGN_VAULT, "notes"],
  ] as const) {
    expect(await read(vaultId, guid)).toMatchObject({ status: "no_result" });
  }
});

it("asks the actions for what only they can read", async () => {
  const ids = ["collection.resolve", "context.package.readManifest"];
  const readArtifact = testAction({
    ...MCP_READ_PRESET,
    id: "context.package.readArtifact",
    execute: async (input) => ({ content: JSON.stringify(input) }),
  });
  const { bridge } = await startBridge(() => [
    ...ids.map((id) => testAction({ ...MCP_READ_PRESET, id })),
    readArtifact,
  ]);
  const client = await connectClient(bridge);
  const packageUri = `kestrune://vault/${OTHER_VAULT}/context-package/p1`;
  for (const [uri, asked] of [
    ["kestrune://collection/c1", { vaultId: VAULT, guid: "c1" }],
    [`${packageUri}/manifest`, { vaultId: OTHER_VAULT, packageId: "p1" }],
    [`${packageUri}/chunk/2`, { vaultId: OTHER_VAULT, packageId: "p1", chunkId: "2" }],
  ] as const) {
    const { contents } = await client.readResource({ uri });
    expect(JSON.parse((contents[0] as { text: string }).text)).toEqual(asked);
  }
});

it("can be switched off and on, and admits then who reads its new token", async () => {
  const { bridge, eventBus } = await startBridge(() => [testAction({ ...MCP_READ_PRESET })]);
  const events: string[] = [];
  eventBus.subscribe(({ type }) => {
    if (type.startsWith("mcp:server")) events.push(type);
  });
  const client = await connectClient(bridge);
  const ask = async (channel: string) => (await bridge.handleIpcRequest(channel, {})) as never;
  expect(await ask(McpBridgeIpcChannel.START)).toMatchObject({ accepted: false });
  expect(await ask(McpBridgeIpcChannel.STOP)).toMatchObject({ data: { success: true } });
  expect(await ask(McpBridgeIpcChannel.STOP)).toMatchObject({ data: { message: "Server is not running" } });
  // The program may ask before it has noticed.
  await expect(client.listTools()).rejects.toThrow(/Not connected to Kestrune app|Socket closed/);
  expect(await ask(McpBridgeIpcChannel.START)).toMatchObject({ accepted: true });
  await vi.waitFor(() => expect(bridge.handleGetStatus().startedAt).not.toBeNull());
  expect((await client.listTools()).tools).toHaveLength(1);
  const { KESTRUNE_SOCKET_PATH: socketPath } = bridge.handleGetConfig().mcpServers.kestrune.env;
  const stranger = new BridgeClient({ socketPath, tokenPath: "/nowhere", token: "former" });
  onTestFinished(() => stranger.disconnect());
  await expect(stranger.request("tools/list", {})).rejects.toThrow("Invalid or missing authorization token");
  expect(bridge.handleGetStatus().clients).toMatchObject([{ isRefused: false }, { isRefused: true }]);
  expect(events).toEqual([McpBridgeEventType.SERVER_STOPPED, McpBridgeEventType.SERVER_STARTED]);
});

it("stays off for those who have switched it off", async () => {
  const flags = getFlagCache();
  onTestFinished(() => flags.clear());
  flags.update("user-1", { [MCP_BRIDGE_FLAG]: false });
  const { bridge } = await startBridge();
  expect(bridge.handleGetStatus()).toMatchObject({ isRunning: false, startedAt: null });
});

it("hands the user’s answer to whoever waits for it, once", async () => {
  const { bridge } = await startBridge();
  const answer = async (elicitationId: string, action: string, content?: object) => {
    const request = { elicitationId, action, content };
    const { data } = (await bridge.handleIpcRequest(McpBridgeIpcChannel.RESPOND_TO_ELICITATION, request)) as {
      data: object;
    };
    return data;
  };
  const expectAnswer = (elicitationId: string) =>
    bridge.elicitations.expectAnswer({ elicitationId, executionId: "run-1" });
  const accepted = expectAnswer("a");
  const declined = expectAnswer("b");
  const cancelled = expectAnswer("c").catch((error: unknown) => error);
  expect(await answer("a", "accept", { name: "Ada" })).toEqual({ success: true });
  await answer("b", "reject");
  await answer("c", "cancel");
  expect(await accepted).toEqual({ action: "accept", content: { name: "Ada" } });
  expect(await declined).toEqual({ action: "decline" });
  expect(await cancelled).toMatchObject({ kind: "cancel", message: "MCP elicitation was cancelled" });
  expect(await answer("a", "accept")).toEqual({
    success: false,
    error: "MCP elicitation request is no longer pending",
  });
});
