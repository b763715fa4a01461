/*
 * Drives an agent's file actions from the registry down to the blocks of the vault, and checks
 * apart from that how folders are deleted and hidden. startProject sets up imports, a registry
 * that approves what it is asked and an AgentWorkspaces over one database, then hands out helpers
 * that the first two tests share. A write reaches the vault later than its action answers, so the
 * block table is polled with vi.waitFor, while history is asked straight after a change. The last
 * two tests open the service themselves, with an event bus that drops what it is given.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { ImportActions } from "../../../features/import-v2/actions/import-actions.ts";
import { startImports, VAULT } from "../../../features/import-v2/orchestration/testing/start-imports.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { createProjectRows } from "../../projects/records/create-project-rows.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { provideUserData } from "../testing/provide-user-data.ts";
import { AgentWorkspaces } from "./agent-workspaces.ts";
import { projectWorkspaceHistory } from "./history/project-workspace-history.ts";
import { locateAgentWorkspaces } from "./locate-agent-workspaces.ts";
import { projectAgent } from "./testing/project-agent.ts";

/** Imports run in threads, which have to start first. */
const PATIENCE = { timeout: 60_000, interval: 50 };

/** An agent that works for a project with a datastore of its own. */
async function startProject() {
  const registry = new ActionRegistry();
  // Says yes to every request for approval, so no action waits for a person.
  registry.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  bindServices({ ActionRegistry: registry });
  const { imports, infrastructure, eventBus, vault } = await startImports();
  const { contextService } = findService(ServiceTokens.ContextInfra)!;
  bindServices({ ContextInfra: { contextService, appContext: appContext() }, CentralEventBus: eventBus });
  provideUserData();
  const importActions = new ImportActions(imports);
  await importActions.initialize();
  const parts = { dbInfra: infrastructure, eventBus };
  // Reassigned by restart, so the helpers that read it at each call reach the present instance.
  // The actions registered below stay those of the first instance, also after a restart.
  let workspaces = new AgentWorkspaces(parts);
  // Plays the end and the next start of the application: the new instance has the same database
  // and must find by its records what was not yet carried over.
  const restart = async () => {
    workspaces.dispose();
    workspaces = new AgentWorkspaces(parts);
    await workspaces.foldLeftovers();
  };
  onTestFinished(async () => {
    // Read when the test ends, so after a restart this is the newer instance; restart has already
    // disposed of the former one.
    workspaces.dispose();
    await importActions.shutdown();
  });
  for (const action of workspaces.actions) registry.register(action);

  // The project needs its rows in the vault before the first action, because a project without a
  // datastore there is given no workspace.
  const projectId = String(createProjectRows(vault(), { name: "Garden" }));
  const agent = projectAgent(VAULT, projectId);
  // Stops the test where an action fails, so callers get its data. An answer that holds an error
  // of its own still counts as a success here.
  const ask = async (action: string, input: object) => {
    const request = { vaultId: VAULT, projectId, ...input };
    const result = await registry.invoke(`fs.workspace.${action}`, request, agent, { surface: "in-app" });
    expect(result).toMatchObject({ success: true });
    return result.success && result.data;
  };
  // Sorted by _id, which lets the expectations compare whole lists: the root, then a folder, its
  // file and the file's text.
  const listTexts = () =>
    vault()
      .all<{ content: string }>(
        "SELECT content FROM block WHERE source_uid LIKE 'agent-workspace:%' ORDER BY _id",
      )
      .map(({ content }) => content);
  // Goes to the service and not through an action, so no fold is signalled and the vault keeps its
  // blocks until the next write.
  const loseFolder = async () => (await workspaces.open()).cleanupProject({ vaultId: VAULT, projectId });
  return { ask, listTexts, loseFolder, restart };
}

it("carries what a project's agent writes into the vault, and knows what it was before", async () => {
  const { ask, listTexts, loseFolder, restart } = await startProject();
  const path = "notes/plan.md";
  await ask("write", { path, content: "Sow <peas>" });
  // Waiting between the steps gives each change a fold of its own, on which the sequence numbers
  // below depend.
  await vi.waitFor(
    () => expect(listTexts()).toEqual(["Workspace", "notes", "plan.md", "Sow <peas>"]),
    PATIENCE,
  );
  await ask("edit", { path, content: "Sow beans & <corn>" });
  await vi.waitFor(() => expect(listTexts()).toContain("Sow beans & <corn>"), PATIENCE);
  await ask("delete", { path });
  // The file goes with its text, but its folder stays as a block even though it is now empty.
  await vi.waitFor(() => expect(listTexts()).toEqual(["Workspace", "notes"]), PATIENCE);

  // Sequence 1 is the state after the write and before the edit. At 5 bytes a block, "notes" just
  // fits, "plan.md" becomes "plan." and "Sow <peas>" becomes "Sow <". The limit of 3 covers all
  // three blocks, so the outer truncated stays false although two blocks are cut.
  expect(await ask("history", { targetSequence: 1, limit: 3, maxBytesPerBlock: 5 })).toMatchObject({
    blocks: [
      { sourceUid: "notes", container: null, truncated: false },
      { sourceUid: path, container: "notes", content: "plan.", truncated: true },
      { container: path, content: "Sow <", truncated: true },
    ],
    truncated: false,
    error: null,
  });
  // Without a target the answer is sequence 2: the state after the edit, the last one before the
  // deletion.
  const changed = await ask("history", {});
  expect(changed).toMatchObject({ targetSequence: 2 });
  expect(projectWorkspaceHistory(changed, () => true)?.text).toContain("Sow beans & <corn>");
  const cut = await ask("history", { path, limit: 1, maxBytesPerBlock: 2 });
  // The first note stands inside a block whose text was cut, the second in place of the blocks
  // beyond the limit. They differ in the input that has to be raised.
  const [whole, rest] = ["maxBytesPerBlock", "limit or the path of one file"].map(
    (input) =>
      `[Only a part stands here. To read the rest: fs.workspace.history, targetSequence 2, a higher ${input}.]`,
  );
  expect(projectWorkspaceHistory(cut, () => true)?.structuredContent).toMatchObject({
    blocks: [{ sourceUid: path, content: `pl\n\n${whole}` }],
    rest,
  });
  // Being out of range is told inside a successful answer, as ask has already checked for success.
  expect(await ask("history", { targetSequence: 9 })).toMatchObject({ error: "sequence-out-of-range" });

  // The next write gets a new workspace that knows nothing of the former files. Its fold adds to
  // what the vault has, and an empty file yields its name without a block of text.
  await loseFolder();
  await ask("write", { path: "new.txt", content: "" });
  await vi.waitFor(() => expect(listTexts()).toEqual(["Workspace", "notes", "new.txt"]), PATIENCE);

  // No wait before the restart, so the fold may still be pending when the first instance is
  // disposed of.
  await ask("write", { path: ".late", content: "" });
  await restart();
  await vi.waitFor(() => expect(listTexts()).toContain(".late"), PATIENCE);
}, 180_000);

it("brings back every text, however quickly it was changed and whatever its file is called", async () => {
  const { ask } = await startProject();
  interface History {
    readonly targetSequence: number;
    readonly blocks: readonly { readonly content: string }[];
  }
  // The first block is the file itself, so slice(1) leaves its text, whose blocks are joined by
  // line breaks. A missing targetSequence asks for the newest state.
  const read = async (path: string, targetSequence?: number) => {
    const { blocks, targetSequence: sequence } = (await ask("history", { path, targetSequence })) as History;
    return {
      sequence,
      text: blocks
        .slice(1)
        .map(({ content }) => content)
        .join("\n"),
    };
  };
  // Markdown that is easily tidied on its way through a parser: doubled blank lines, trailing
  // spaces, odd indents and a last line break must all come back.
  const note = "# To do\n\n\n* [x] Sow  \n    - [ ] *Peas*\n1. Water\n\n> Rain\nor sun\n";
  await ask("write", { path: "list.md", content: note });
  await ask("delete", { path: "list.md" });
  // Nothing waited for a fold between the write and the deletion, yet the text has to be there.
  expect(await read("list.md")).toEqual({ sequence: 1, text: note });

  // Text like a table, under names that promise JSON, CSV and nothing at all. The second one also
  // begins with an empty line and ends in a space and a line break.
  const texts = ["a;b\n1,5;2\n\n  3;4", "\r\na;b\n1,5;2\n\n\n  3;4 \n", "last"];
  const paths = ["rent.json", "notes/table.csv", "Makefile"];
  for (const path of paths) await ask("write", { path, content: texts[0] });
  await ask("write", { path: "a.png", content: "iVBORw0KGgoA", encoding: "base64" });
  // Models call several tools at once.
  await Promise.all(
    paths.map(async (path) => {
      // Changes of one path follow each other, while those of the three paths mix in any order
      // within one workspace.
      await ask("edit", { path, content: texts[1] });
      await ask("edit", { path, content: texts[2] });
      await ask("delete", { path });
    }),
  );
  for (const path of paths) {
    const found: string[] = [];
    // Walks back one sequence at a time. Changes of the other files make states too, so a text can
    // repeat or be empty, and both are skipped. The text at sequence 1 is not collected, so the
    // first text has to show in a later state as well.
    for (let state = await read(path); state.sequence > 1; ) {
      if (state.text && state.text !== found.at(-1)) found.push(state.text);
      state = await read(path, state.sequence - 1);
    }
    expect(found).toEqual(texts.toReversed());
  }
}, 180_000);

it("deletes the files of a conversation, also where no record tells of them any more", async () => {
  provideUserData();
  const workspaces = new AgentWorkspaces({ dbInfra: tempInfrastructure(), eventBus: { publish: () => {} } });
  const service = await workspaces.open();
  const attach = async (threadId: string) => {
    const { rootPath } = await service.ensureWorkspace({ vaultId: VAULT, threadId, scopeLockHash: "scope" });
    return rootPath;
  };
  const kept = await attach("kept");
  const deleted = await attach("deleted");
  // Put on the disk by hand below the conversation's folder, so a deletion that went by the
  // records alone would leave it.
  const unknown = join(locateAgentWorkspaces(), VAULT, "deleted/no-project/former/letter.txt");
  mkdirSync(dirname(unknown), { recursive: true });
  writeFileSync(unknown, "Dear Ada");
  const project = { vaultId: VAULT, projectId: "7", scopeLockHash: "scope" };
  const { rootPath: ofProject } = await service.ensureProjectWorkspace(project);

  // A conversation whose id is "projects" must not take the folder of project 7 with it, as the
  // last value below shows.
  for (const threadId of ["deleted", "projects"]) await workspaces.deleteFilesOfThread(threadId);
  expect([kept, deleted, unknown, ofProject].map((path) => existsSync(path))).toEqual([
    true,
    false,
    false,
    true,
  ]);
  await workspaces.deleteFilesOfAgent(`project:${VAULT}:7`);
  expect(existsSync(ofProject)).toBe(false);
});

it("hides the files of a project that is lost from a new one with the same id", async () => {
  provideUserData();
  const workspaces = new AgentWorkspaces({ dbInfra: tempInfrastructure(), eventBus: { publish: () => {} } });
  const service = await workspaces.open();
  const ensure = () =>
    service.ensureProjectWorkspace({ vaultId: VAULT, projectId: "7", scopeLockHash: "scope" });
  const former = await ensure();
  await workspaces.hideFilesOfFormerProject(`project:${VAULT}:7`);
  // The same project and scope now lead to another workspace, while the former files stay on the
  // disk.
  expect((await ensure()).workspaceId).not.toBe(former.workspaceId);
  expect(existsSync(former.rootPath)).toBe(true);
});
