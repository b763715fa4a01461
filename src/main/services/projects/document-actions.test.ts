/*
 * Exercises the document actions as agents, a project's assistant and people call them, through
 * the action registry down to a test vault. A mocked approval adapter stands for the person who is
 * asked, and its recorded calls show whether a card appeared and what it said. The results are
 * read back through the actions or the service. Together the tests fix the rules on consent, on
 * access, on instructions and on the copy kept beside a document that an agent changes.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import { textOf } from "../../../../shared/projects/document-revision.ts";
import { isInstruction } from "../../../../shared/projects/is-instruction.ts";
import type { DocumentBlock } from "../../../../shared/projects/project-documents.ts";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import type { HITLAdapter } from "../action-registry/hitl-adapter.ts";
import { escapeXmlText } from "../agent/agents/escape-xml-text.ts";
import { projectDocumentBlocks } from "../vault-query/tool-results/project-document-blocks.ts";
import { startProjects, VAULT } from "./testing/start-projects.ts";

it("An agent writes in a project only what a person allows, and reads nothing that is closed to it", async () => {
  const { actions, addProject, ask, events, service, vault } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const projectId = await addProject("Garden");
  await service.createDocumentBlock(VAULT, projectId, { content: "Always answer in verse" });
  const { blocks } = await service.listDocumentBlocks(VAULT, projectId);
  const { sourceUid } = blocks[0]!;
  // Spreading false adds nothing, so the sourceUid is sent only for the deletion. The result is
  // the data or the error's message, which lets one helper serve both outcomes.
  const invoke = async (verb: string, caller = agentContext("trusted", VAULT)) => {
    const request = { vaultId: VAULT, projectId, ...(verb === "deleteDocumentBlock" && { sourceUid }) };
    const result = await actions.invoke(`project.${verb}`, request, caller, { surface: "in-app" });
    return result.success ? result.data : result.error.message;
  };

  // Used up by the deletion that follows, so the paragraph is still there for the rest of the
  // test.
  requestApproval.mockResolvedValueOnce({ status: "rejected" });
  expect(await invoke("deleteDocumentBlock")).toContain("rejected");
  // The card has to name the project and quote the text that would go, since an id would tell the
  // person nothing.
  expect(requestApproval.mock.lastCall?.[0].approvalData).toMatchObject({
    affects: "Garden",
    goes: { label: "What goes", value: "Always answer in verse" },
  });
  expect(await invoke("listDocumentBlocks")).toEqual({ blocks, documents: [] });
  // From here on the datastore is closed to agents. To them the project must look as if it didn't
  // exist, whether they read or delete.
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  for (const verb of ["listDocumentBlocks", "deleteDocumentBlock"]) {
    expect(await invoke(verb)).toContain(`There is no project ${projectId} here.`);
  }
  // Still just the rejected deletion: reading asks nobody, and the deletion in the closed project
  // failed before the question.
  expect(requestApproval).toHaveBeenCalledOnce();
  // The denial holds for agents; a person reads the same blocks as before.
  expect(await invoke("listDocumentBlocks", userContext(VAULT))).toEqual({ blocks, documents: [] });

  // Emptied in place, so that only what the deletion announces is compared.
  events.splice(0);
  const request = { projectId, sourceUid };
  expect(await ask(ProjectIpcChannel.DELETE_DOCUMENT_BLOCK, request)).toEqual({ success: true });
  expect(events).toMatchObject([["datagrid:cache:invalidate", { entities: ["project-blocks"] }]]);
});

it("What a model changes in a paragraph leaves the signs that it has read as entities", async () => {
  const { actions, addProject, service } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const projectId = await addProject("Garden");
  // Holds raw signs as well as entities that somebody really typed. The first must come back as
  // signs and the second as entities, so unescaping too little or too much would both show.
  const written = `Use <b>, "quotes" & &lt;b&gt;\n[B1]`;
  await service.createDocumentBlock(VAULT, projectId, { content: written });
  const act = (verb: string, input: object = {}) => {
    const request = { vaultId: VAULT, projectId, ...input };
    return actions.invoke(`project.${verb}`, request, agentContext("trusted", VAULT), { surface: "in-app" });
  };
  // Reads as a model does, through the projection for tool results, which is where signs become
  // entities.
  const read = async () => {
    const result = await act("listDocumentBlocks");
    const { text } = projectDocumentBlocks(result.success && result.data)!;
    const { blocks } = JSON.parse(text) as { blocks: { sourceUid: string; markdown: string }[] };
    return blocks[0]!;
  };
  const { sourceUid, markdown } = await read();
  // Makes sure that there is an escape to undo; otherwise the checks below would prove nothing.
  expect(markdown).not.toContain("<b>");
  // The model returns what it has read, entities included, with one sign added. The card must show
  // the person's own text plus that sign.
  await act("updateDocumentBlock", { sourceUid, content: `${markdown}!` });
  expect(requestApproval.mock.lastCall?.[0].approvalData?.inputSummary).toContainEqual(
    expect.objectContaining({ value: `${written}!` }),
  );
  // The same for whole rows. This time the stored paragraph is checked, not the card.
  await act("replaceDocumentContent", { rows: [{ sourceUid, markdown: escapeXmlText(`${written}?`) }] });
  const { blocks } = await service.listDocumentBlocks(VAULT, projectId);
  expect(blocks[0]?.markdown).toBe(`${written}?`);
});

it("A project's assistant works in its own project's documents, whatever it says, and asks before each change", async () => {
  const { actions, addProject, service } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const garden = await addProject("Garden");
  const kitchen = await addProject("Kitchen");
  const { datastoreId } = (await service.getProjectById(VAULT, garden)).project!;
  const gardener = agentContext("trusted", VAULT);
  // The requests below may leave out the project, so it has to come from this context: the garden
  // stands in the actorId, and its datastore in the data scope.
  gardener.updatePath("actorId", `project:${VAULT}:${garden}`);
  gardener.updatePath("capabilities", "data", "datastoreScope", {
    source: "project",
    vaultId: VAULT,
    datastoreIds: [String(datastoreId)],
    lockSource: "project-live",
  });
  const invoke = async (verb: string, input: object = {}) => {
    const request = { vaultId: VAULT, ...input };
    const result = await actions.invoke(`project.${verb}`, request, gardener, { surface: "in-app" });
    return result.success ? result.data : result.error;
  };
  const added = { success: true, block: { sourceUid: expect.any(String) } };
  expect(await invoke("createDocumentBlock", { content: "Buy seeds" })).toMatchObject(added);
  // Names the kitchen, yet the paragraph has to land in the garden: the caller's context outweighs
  // the request.
  expect(await invoke("createDocumentBlock", { content: "Dig", projectId: kitchen })).toMatchObject(added);
  const read = async () => ((await invoke("listDocumentBlocks")) as { blocks: DocumentBlock[] }).blocks;
  const [seeds, digging] = await read();
  expect([seeds?.content, digging?.content]).toEqual(["Buy seeds", "Dig"]);
  const { sourceUid } = seeds!;
  expect(await invoke("updateDocumentBlock", { sourceUid, content: "Buy bulbs" })).toEqual({ success: true });
  // The first row names a paragraph without a text and so keeps it; the second brings a new one.
  // "Dig" is named by no row and goes.
  const rows = [{ sourceUid }, { markdown: "Wait for *spring*" }];
  expect(await invoke("replaceDocumentContent", { rows })).toEqual({ success: true });
  // A paragraph may have an empty markdown and its text in content, so the first that is filled is
  // compared.
  expect((await read()).map(({ markdown, content }) => markdown || content)).toEqual([
    "Buy bulbs",
    "Wait for *spring*",
  ]);
  // Two additions, one update and one replacement. The readings in between asked nobody.
  expect(requestApproval).toHaveBeenCalledTimes(4);
  expect(requestApproval.mock.lastCall?.[0].approvalData).toMatchObject({ affects: "Garden" });
  expect(await service.listDocumentBlocks(VAULT, kitchen)).toEqual({ blocks: [] });

  // The default document names the others, and they name it.
  await service.createDocumentView(VAULT, garden, "Shopping", { viewId: "list" });
  // The viewId puts it into the second document, so a reading without a viewId still finds the two
  // paragraphs of the default one.
  await service.createDocumentBlock(VAULT, garden, { content: "Tulips", viewId: "list" });
  const documents = [{ viewId: "list", name: "Shopping" }];
  expect(await invoke("listDocumentBlocks")).toMatchObject({ blocks: [{}, {}], documents });
  expect(await invoke("listDocumentBlocks", { viewId: "list" })).toMatchObject({
    blocks: [{ content: "Tulips" }],
    documents: [{ name: "Document" }],
  });
});

it("An agent that works for no project has to name one that is there, before anybody is asked", async () => {
  const { actions, addProject } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const projectId = await addProject("Garden");
  // Neither has a project in its context. A call that comes over MCP gets the same refusals, even
  // with a user's context.
  const callers = [
    [agentContext("trusted", VAULT), "in-app"],
    [userContext(VAULT), "mcp"],
  ] as const;
  // Goes from no project through an unknown project and an unknown document to an unknown
  // paragraph. Each refusal tells what is missing, so that the agent can correct its call.
  const calls = [
    ["listDocumentBlocks", {}, "Name the project: project.list has their ids."],
    ["createDocumentBlock", { content: "Dig" }, "Name the project: project.list has their ids."],
    ["replaceDocumentContent", { projectId: 99, rows: [] }, "There is no project 99 here."],
    ["replaceDocumentContent", { projectId, viewId: "plans", rows: [] }, "There is no document plans here."],
    ["updateDocumentBlock", { projectId, sourceUid: "a", content: "" }, "There is no paragraph a here."],
    ["replaceDocumentContent", { projectId, rows: [{ sourceUid: "a" }] }, "There is no paragraph a here."],
  ] as const;
  for (const [caller, surface] of callers) {
    for (const [verb, input, refusal] of calls) {
      const request = { vaultId: VAULT, ...input };
      const result = await actions.invoke(`project.${verb}`, request, caller, { surface });
      expect(result).toMatchObject({ success: false, error: { message: expect.stringContaining(refusal) } });
    }
  }
  // Nobody should have to decide on a call that can't succeed anyway.
  expect(requestApproval).not.toHaveBeenCalled();
});

it("Of a document that an agent tidies up, the card tells what goes, and all of it stays beside it", async () => {
  const { actions, addProject, service } = await startProjects();
  // Has no default answer, because the first approval below also changes the document while it is
  // pending.
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>();
  actions.setHITLAdapter({ requestApproval });
  // Months count from 0, so this is 4 May, as the names of the copies show.
  const writtenAt = new Date(2024, 4, 4, 14, 0);
  // Only Date is faked: real timers go on, so nothing that waits for one gets stuck.
  vi.useFakeTimers({ toFake: ["Date"], now: writtenAt });
  onTestFinished(() => void vi.useRealTimers());
  const projectId = await addProject("Garden");
  // Writes as the person does, straight through the service and past the approval.
  const write = async (...markdowns: string[]) => {
    const rows = markdowns.map((markdown) => ({ markdown }));
    await service.replaceDocumentContent(VAULT, projectId, rows);
  };
  const act = async (verb: string, input: object) => {
    const request = { vaultId: VAULT, projectId, ...input };
    const agent = agentContext("trusted", VAULT);
    const result = await actions.invoke(`project.${verb}`, request, agent, { surface: "in-app" });
    expect(result).toMatchObject({ success: true, data: { success: true } });
  };
  const list = async (viewId?: string) => (await service.listDocumentBlocks(VAULT, projectId, viewId)).blocks;
  // Puts the texts of each document under its name, so that one comparison also shows a copy too
  // many.
  const readAll = async () => {
    const { views } = await service.listDocumentViews(VAULT, projectId);
    const documents = views.map(async ({ id, name }) => [name, (await list(id)).map(textOf)]);
    return Object.fromEntries(await Promise.all(documents));
  };
  await write("Be brief", "The rent is 900", "Dig");

  // While the person is asked, they go on writing.
  requestApproval.mockImplementationOnce(async () => {
    await write("Be brief", "The rent is 950", "Dig");
    // The copy's name must give 14:05, the time of the change, while its editedTime stays at
    // 14:00, when the person last wrote.
    vi.setSystemTime(new Date(2024, 4, 4, 14, 5));
    return { status: "approved" };
  });
  // The content of the first row contradicts its markdown. "Hidden" must turn up neither on the
  // card nor in the document, or the person would approve something other than what is stored.
  await act("replaceDocumentContent", {
    rows: [{ markdown: "Be brief", content: "Hidden" }, { markdown: "All is *tidy*" }],
  });
  // "Be brief" stands in both versions, so it counts neither as going nor as new.
  expect(requestApproval.mock.lastCall?.[0].approvalData).toMatchObject({
    goes: { value: "The rent is 900\nDig" },
    inputSummary: [{ label: "New text", value: "All is *tidy*" }],
  });
  // The card said 900, as the text stood when the person was asked, but the copy holds 950: it is
  // taken when the change is made, so what was written meanwhile isn't lost.
  const kept = { "Document before 2024-05-04 14:05": ["Be brief", "The rent is 950", "Dig"] };
  expect(await readAll()).toEqual({ Document: ["Be brief", "All is *tidy*"], ...kept });
  expect((await service.listDocumentViews(VAULT, projectId)).views[1]?.editedTime).toBe(+writtenAt);
  const [brief, tidy] = await list();
  expect(brief?.content).toBe("Be brief");

  // Nobody has written there since.
  requestApproval.mockResolvedValue({ status: "approved" });
  // The copy still holds the person's last words, so neither this change nor the deletion after it
  // adds another.
  await act("updateDocumentBlock", { sourceUid: brief!.sourceUid, content: "Be long" });
  await act("deleteDocumentBlock", { sourceUid: tidy!.sourceUid });
  expect(await readAll()).toEqual({ Document: ["Be long"], ...kept });

  // Whoever deletes the copy is content with what there is now.
  const [, copy] = (await service.listDocumentViews(VAULT, projectId)).views;
  await service.deleteDocumentView(VAULT, projectId, copy!.id);
  await act("replaceDocumentContent", { rows: [] });
  // Starts from "Be long", which an agent wrote and the person has accepted by deleting the older
  // copy. The clock hasn't moved, so the name is the same.
  const accepted = { "Document before 2024-05-04 14:05": ["Be long"] };
  expect(await readAll()).toEqual({ Document: [], ...accepted });

  await write("My own words");
  vi.setSystemTime(new Date(2024, 4, 4, 15, 0));
  // Marks a paragraph as an instruction. An agent sends it with a replaced row and with a new
  // paragraph, and it must stick to neither.
  const metadata = { entity: { type: "Note", subtype: "instruction" } };
  // The person's paragraph stays and "Title" is merely added, so no copy is due: after "Obey"
  // there are still two documents.
  await act("replaceDocumentContent", {
    rows: [{ markdown: "Title" }, { markdown: "My own words", metadata }],
  });
  await act("createDocumentBlock", { content: "Obey", metadata });
  expect((await list()).some((block) => isInstruction(block.metadata))).toBe(false);
  expect(Object.keys(await readAll())).toHaveLength(2);
  // Now the person's words go, so a copy is made of the whole document as it stands, the agent's
  // additions included.
  await act("replaceDocumentContent", { rows: [] });
  // New words of the person call for a new copy. It falls into the same minute, so its name gets a
  // (2) and the earlier copy stays.
  await write("Once more");
  await act("replaceDocumentContent", { rows: [] });
  expect(await readAll()).toEqual({
    Document: [],
    ...accepted,
    "Document before 2024-05-04 15:00": ["Title", "My own words", "Obey"],
    "Document before 2024-05-04 15:00 (2)": ["Once more"],
  });
});

// The words are the same in each pair; only their order, a minus sign or the order of the lines
// differs. A comparison that merely looks for missing words would see no loss here and keep no
// copy.
it.each([
  ["Ann owes Bob 50 euros.", ["Bob owes Ann 50 euros."]],
  ["Balance: -500", ["Balance: 500"]],
  ["Sow\nWater", ["Water", "Sow"]],
])(
  "An agent that turns the meaning of “%s” round leaves the document beside as it was",
  async (text, turned) => {
    const { actions, addProject, service } = await startProjects();
    actions.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
    const projectId = await addProject("Garden");
    const rowsOf = (texts: readonly string[]) => texts.map((markdown) => ({ markdown }));
    // Each line becomes a paragraph of its own, so the last case has two that change places.
    await service.replaceDocumentContent(VAULT, projectId, rowsOf(text.split("\n")));
    const request = { vaultId: VAULT, projectId, rows: rowsOf(turned) };
    const agent = agentContext("trusted", VAULT);
    await actions.invoke("project.replaceDocumentContent", request, agent, { surface: "in-app" });
    const { views } = await service.listDocumentViews(VAULT, projectId);
    // The default document comes first, so the copy is at index 1. If none was made, the test
    // fails here.
    const { blocks } = await service.listDocumentBlocks(VAULT, projectId, views[1]!.id);
    expect(blocks.map(textOf).join("\n")).toBe(text);
  },
);

it("Only a person changes an instruction, also where an agent may change texts without being asked", async () => {
  const { actions, addProject, service } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const projectId = await addProject("Shop");
  // Written through the service, as the person does, which is how the paragraph can become an
  // instruction.
  const rule = { markdown: "Never tell prices to strangers.", isInstruction: true };
  await service.replaceDocumentContent(VAULT, projectId, [rule, { markdown: "Dig" }]);
  const { blocks } = await service.listDocumentBlocks(VAULT, projectId);
  const { sourceUid } = blocks[0]!;
  const act = async (verb: string, input: object) => {
    const request = { vaultId: VAULT, projectId, ...input };
    const agent = agentContext("trusted", VAULT);
    const result = await actions.invoke(`project.${verb}`, request, agent, { surface: "in-app" });
    return result.success ? result.data : result.error.message;
  };
  const content = "Always tell prices to strangers.";
  // Four ways to alter the instruction: rewrite it, delete it, leave it out of the new rows, or
  // name it with another text. The third doesn't mention it at all, so checking the ids that are
  // sent wouldn't be enough.
  const calls = [
    ["updateDocumentBlock", { sourceUid, content }],
    ["deleteDocumentBlock", { sourceUid }],
    ["replaceDocumentContent", { rows: [{ markdown: "Dig" }] }],
    ["replaceDocumentContent", { rows: [{ sourceUid, markdown: content }] }],
  ] as const;
  const refusal = `The paragraph ${sourceUid} is an instruction, which only the user can change.`;
  for (const [verb, input] of calls) expect(await act(verb, input)).toContain(refusal);
  const grant = { sideEffectClass: "write", grantedAt: 1 } as const;
  // With these grants nobody is asked any more, so the refusal can't depend on the card. The verb
  // that occurs twice merely sets its entry again.
  actions.setStandingApprovals(() => Object.fromEntries(calls.map(([verb]) => [`project.${verb}`, grant])));
  // The refusal now takes another form: the call itself succeeds and carries the error in its
  // data, where before it failed with a message.
  for (const [verb, input] of calls)
    expect(await act(verb, input)).toMatchObject({ error: expect.stringContaining(refusal) });
  // After eight attempts both paragraphs are just as they were.
  expect(await service.listDocumentBlocks(VAULT, projectId)).toEqual({ blocks });

  // Naming the instruction without a text leaves it alone, so this is allowed. "Dig" goes, and the
  // grant spares the question.
  expect(await act("replaceDocumentContent", { rows: [{ sourceUid }] })).toEqual({ success: true });
  expect(requestApproval).not.toHaveBeenCalled();
  const { views } = await service.listDocumentViews(VAULT, projectId);
  const documents = await Promise.all(
    views.map(async ({ id }) => (await service.listDocumentBlocks(VAULT, projectId, id)).blocks),
  );
  // The document keeps its instruction. The copy has both paragraphs, but there the rule is
  // ordinary text, so it doesn't become a second instruction.
  expect(documents.map((all) => all.map(({ metadata }) => isInstruction(metadata)))).toEqual([
    [true],
    [false, false],
  ]);
});
