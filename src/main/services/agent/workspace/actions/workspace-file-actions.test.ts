/*
 * Sends the actions on workspace files through an action registry, over a store in a test database
 * and files in a temporary folder. `startActions` builds all this anew for each test, and `ask`
 * returns the action's data, or the error if the invocation failed. Approval, keeping the present
 * text and the notice of a finished write are mocks, so the tests can tell whether and when each
 * was called. A refusal thus has two shapes: a `message` where the invocation failed, or an
 * `error` beside an empty `entry` where the action answered.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { listApprovalFacts } from "../../../../../../shared/actions/list-approval-facts.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { agentContext, userContext } from "../../../../database/testing/test-contexts.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import { ActionRegistry } from "../../../action-registry/action-registry.ts";
import type { HITLApprovalRequest } from "../../../action-registry/hitl-adapter.ts";
import { getFlagCache } from "../../../settings/flag-cache.ts";
import { createAttachmentActions } from "../../attachments/actions/create-attachment-actions.ts";
import { RunScopes } from "../../attachments/actions/run-scopes.ts";
import type { AttachmentGrantService } from "../../memory/attachments/attachment-grant-service.ts";
import { AgentWorkspaceError } from "../agent-workspace-error.ts";
import { AgentWorkspaceService } from "../agent-workspace-service.ts";
import { AgentWorkspaceStore } from "../agent-workspace-store.ts";
import { toProjectWorkspaceScope } from "../project-workspace-scope.ts";
import { projectAgent } from "../testing/project-agent.ts";
import {
  createWorkspaceDeleteAction,
  createWorkspaceEditAction,
  createWorkspaceMoveAction,
  createWorkspaceWriteAction,
} from "./workspace-file-actions.ts";

const VAULT = "vault-1a";
const PROJECT = { vaultId: VAULT, projectId: "7" };
/**
 * Bound to the same vault and project as `PROJECT`, so what it asks for by default is its own.
 */
const AGENT = projectAgent(VAULT, "7");

async function startActions() {
  const { connection } = await applicationDatabase("agent-workspace");
  const store = new AgentWorkspaceStore(() => connection);
  const workspaceService = new AgentWorkspaceService({ store, storageRoot: tempFolder() });
  const onWriteCommitted = vi.fn();
  const keepPresentText = vi.fn(async (_file: object) => {});
  const options = {
    workspaceService,
    keepPresentText,
    onWriteCommitted,
    resolveProjectWorkspace: async (
      project: typeof PROJECT,
      { ctx }: Pick<ActionInvocationContext, "ctx">,
    ) => {
      const scope = toProjectWorkspaceScope(project, ctx.capabilities.data.datastoreScope);
      // Project "9" plays the one that is gone: null is what `authorizeWorkspaceWrite` turns into
      // "workspace-not-found".
      return project.projectId === "9" ? null : workspaceService.ensureProjectWorkspace(scope);
    },
  };
  const registry = new ActionRegistry();
  // Says yes to everything, so no refusal in these tests comes from the person who is asked.
  const requestApproval = vi.fn(async (_question: object) => ({ status: "approved" }) as const);
  registry.setHITLAdapter({ requestApproval });
  registry.register(createWorkspaceWriteAction(options));
  registry.register(createWorkspaceEditAction(options));
  registry.register(createWorkspaceMoveAction(options));
  registry.register(createWorkspaceDeleteAction(options));
  const services = { workspaceService, grantService: {} as AttachmentGrantService };
  const runScopes = new RunScopes();
  // These bring the `list` and `read` that the tests use to look at what was written.
  for (const action of createAttachmentActions({ runScopes, openServices: async () => services })) {
    registry.register(action);
  }
  const ask = async (action: string, input: object, ctx: ExecutionContext = AGENT) => {
    // The input comes last, so a test can name another project, or leave the id out by passing
    // undefined.
    const request = { ...PROJECT, ...input };
    const result = await registry.invoke(`fs.workspace.${action}`, request, ctx, { surface: "in-app" });
    return result.success ? result.data : result.error;
  };
  return { ask, keepPresentText, onWriteCommitted, registry, requestApproval };
}

it("lets a project's agent write, change, move and delete files, as a person allows it", async () => {
  const { ask, onWriteCommitted, requestApproval } = await startActions();
  const path = "notes/plan.md";
  // "Sow peas" is 8 bytes long.
  expect(await ask("write", { path, content: "Sow peas", mimeType: "text/markdown" })).toEqual({
    ...PROJECT,
    entry: {
      entryId: expect.any(String),
      logicalPath: path,
      mimeType: "text/markdown",
      byteCount: 8,
      changedAt: expect.any(Number),
      revoked: false,
    },
    error: null,
  });
  expect(requestApproval.mock.lastCall?.[0]).toMatchObject({
    approvalData: {
      inputSummary: [
        { label: "File", value: path },
        { label: "Text", value: "Sow peas" },
      ],
    },
  });
  // The space within the base64 is no error: reading gives the same digits back without it. The
  // project id is left out, which means the agent's own project.
  await ask("edit", { path, content: "AAH/ /w==", encoding: "base64", projectId: undefined });
  const { projectWorkspaceId: workspaceId } = (await ask("list", { projectId: undefined })) as Record<
    string,
    unknown
  >;
  expect(await ask("read", { workspaceId, logicalPath: path, encoding: "base64" })).toMatchObject({
    content: "AAH//w==",
  });
  expect(await ask("move", { fromPath: path, toPath: "b.md" })).toMatchObject({
    entry: { logicalPath: "b.md" },
  });
  // From here on the notice fails. The file is already deleted by then, so the action still has to
  // report success.
  onWriteCommitted.mockImplementation(() => {
    throw new Error("No fold");
  });
  expect(await ask("delete", { path: "b.md" })).toMatchObject({ entry: { revoked: true }, error: null });
  // One call each for write, edit, move and delete, with the one that threw included.
  expect(onWriteCommitted).toHaveBeenCalledTimes(4);

  requestApproval.mockClear();
  // Nothing is tracked at `path` any more, since the file was moved away and then deleted. Nobody
  // should be asked about a change that can't happen.
  for (const [action, input] of [
    ["edit", { path, content: "" }],
    ["move", { fromPath: path, toPath: "c.md" }],
    ["delete", { path }],
  ] as const) {
    expect(await ask(action, input)).toMatchObject({ message: "manifest_entry_missing" });
  }
  expect(requestApproval).not.toHaveBeenCalled();
  // Content that can't be decoded comes back as the action's own answer, and the count of notices
  // stays at 4.
  const broken = { path: "a.png", content: "no digits!", encoding: "base64" };
  expect(await ask("write", broken)).toMatchObject({ entry: null, error: "invalid_content" });
  expect(onWriteCommitted).toHaveBeenCalledTimes(4);
});

it("shows which lines go, and changes nothing whose present text can't be kept", async () => {
  const { ask, keepPresentText, requestApproval } = await startActions();
  // Reads the facts of the latest question, so it has to be called right after the action it is
  // about.
  const readCard = () =>
    listApprovalFacts((requestApproval.mock.lastCall![0] as HITLApprovalRequest).approvalData!);
  const path = "a.txt";
  await ask("write", { path, content: "Rent: 900\nGas: 80\n" });
  // Fails for the next call only; the edits after it go through.
  keepPresentText.mockRejectedValueOnce(new AgentWorkspaceError("present_text_not_kept"));
  expect(await ask("edit", { path, content: "Gas: 80\nRent: 950\n" })).toMatchObject({
    error: "present_text_not_kept",
  });
  // "Gas: 80" only moves to another place, so it isn't lost. The new rent isn't shown either,
  // since the card lists what goes.
  expect(readCard()[0]).toEqual({ label: "What goes", value: "Rent: 900" });
  await ask("edit", { path, content: "AAH/", encoding: "base64" });
  // Both lines go now, which also shows that the refused edit left the file as it was.
  expect(readCard()[0]).toEqual({ label: "What goes", value: "Rent: 900\nGas: 80" });
  // The file now holds the bytes of the edit before, which can't be kept as text, so the card has
  // to warn that they are lost for good.
  await ask("delete", { path });
  const lost = { label: "Effect", value: "Its present content can’t be brought back." };
  expect(readCard()).toContainEqual(lost);
  // Imports never read it.
  await ask("write", { path: ".ssh/config", content: "Host boat" });
  await ask("delete", { path: ".ssh/config" });
  // Here the text can be read, yet it isn't kept, so the card shows both the line and the warning.
  expect(readCard()).toEqual(expect.arrayContaining([{ label: "What goes", value: "Host boat" }, lost]));
});

// Each case gives the caller, what differs from the usual request, and the reason. The agent from
// another vault has the same project id, "7", but access to the vault is judged before the
// project. The agent of project "9" asks for its own project, so it gets as far as the search for
// the workspace.
it.each<[string, ExecutionContext, object, string]>([
  ["an agent of another project", projectAgent(VAULT, "8"), {}, "project-scope-denied"],
  [
    "an agent of no project",
    agentContext("trusted", VAULT),
    {},
    "Only a project’s own assistant can change its files.",
  ],
  ["the user", userContext(VAULT), {}, "project-scope-denied"],
  ["an agent of such a project in another vault", projectAgent("vault-2", "7"), {}, "vault-access-denied"],
  [
    "the agent of a project that is gone",
    projectAgent(VAULT, "9"),
    { projectId: "9" },
    "workspace-not-found",
  ],
])("lets %s write nothing, and asks nobody", async (_who, ctx, input, reason) => {
  const { ask, onWriteCommitted, requestApproval } = await startActions();
  const isPerson = ctx.type === "user";
  // With the vault active, the person gets past the check of the vault, and the reason is the
  // missing project.
  if (isPerson) ctx.updatePath("environment", "activeVaultId", VAULT);
  // A person gets the refusal as the action's answer, an agent as an error of the invocation.
  const refusal = isPerson ? { entry: null, error: reason } : { message: reason };
  // Holds the fields of all three actions at once, so that the same request serves each of them.
  const request = { path: "a.md", content: "", fromPath: "a.md", toPath: "b.md", ...input };
  for (const action of ["write", "edit", "move"]) {
    expect(await ask(action, request, ctx)).toMatchObject(refusal);
  }
  expect(requestApproval).not.toHaveBeenCalled();
  expect(onWriteCommitted).not.toHaveBeenCalled();
});

it("lets all conversations of a project read what its agent wrote, and no others", async () => {
  const { ask } = await startActions();
  await ask("write", { path: "a.md", content: "1 < 2" });
  // Reading goes by the workspace's id, which the answer to a write doesn't contain, so it is
  // taken from the list.
  const { projectWorkspaceId: workspaceId } = (await ask("list", { projectId: undefined })) as Record<
    string,
    unknown
  >;
  const read = (ctx: ExecutionContext) => ask("read", { workspaceId, logicalPath: "a.md" }, ctx);
  expect(await read(AGENT)).toMatchObject({ content: "1 < 2", encoding: "utf8" });
  // Knowing the workspace's id isn't enough: an agent of another project and one without a project
  // both name the right one and are refused.
  for (const other of [projectAgent(VAULT, "8"), agentContext("trusted", VAULT)]) {
    expect(await read(other)).toMatchObject({ message: expect.stringContaining("not available") });
  }
});

it("lets nobody write where the user has switched that off", async () => {
  const { ask } = await startActions();
  // The flags are shared by all tests of this file, so they are cleared even if the expectation
  // fails.
  onTestFinished(() => getFlagCache().clear());
  getFlagCache().update("user-1", { "agent-workspace-enabled": false });
  expect(await ask("write", { path: "a.md", content: "" })).toMatchObject({ message: "feature-disabled" });
});

it("keeps the content of files out of receipts", async () => {
  const { registry } = await startActions();
  for (const action of ["write", "edit"]) {
    const { sanitizeInputForReceipt } = registry.getDefinition(`fs.workspace.${action}`)!;
    const input = { ...PROJECT, path: "a.md", content: "Grüße", encoding: "utf8", mimeType: "text/plain" };
    const kept = sanitizeInputForReceipt?.(input);
    // "Grüße" has 5 characters but 7 bytes in UTF-8, where "ü" and "ß" take two each.
    expect(kept).toMatchObject({ path: "a.md", contentBytes: 7, contentRedacted: true });
    // Searches the whole receipt, so the text would be noticed under any key.
    expect(JSON.stringify(kept)).not.toContain("Grüße");
  }
});
