/*
 * Checks what the user can do with waiting questions through the desk: list, answer, read in full
 * and withdraw them, and store a typed key. The first part creates its questions directly at the
 * manager. The second lets real invocations raise them and follows a remembered approval from the
 * answer into the agent's row and back to the registry, which then stops asking.
 */
import { describe, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { agentContext } from "../../../database/testing/test-contexts.ts";
import { summarizeInput } from "../../action-registry/summarize-input.ts";
import { testAction } from "../../action-registry/testing/test-action.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import { ApprovalDesk, type ApprovalDeskParts } from "./approval-desk.ts";
import type { HITLQuestion } from "./hitl-manager.ts";
import { readStandingApprovals, StandingApprovals } from "./standing-approvals.ts";
import { openApprovals } from "./testing/open-approvals.ts";

OTelLoggerFactory.setLogLevel("error");

/**
 * "user-1" is the active user in these tests. Questions meant for somebody else are addressed to
 * "user-2".
 */
const USER = { contextId: "context-1", actorId: "user-1", actorType: "user" } as const;
const QUESTION: HITLQuestion = {
  executionId: "run-1",
  type: "input",
  requestedBy: USER,
  respondTo: USER,
  title: "Your key?",
};

async function openDesk(parts: Partial<ApprovalDeskParts> = {}) {
  const approvals = await openApprovals();
  const saveSecret = vi.fn();
  // The parts come last, so that a test can replace any of the defaults, such as the source of the
  // active user.
  const desk = new ApprovalDesk({ ...approvals, getSecretStore: () => ({ saveSecret }), ...parts });
  return { ...approvals, desk, saveSecret };
}

describe("ApprovalDesk", () => {
  it("shows the user what waits, and takes one answer to it", async () => {
    const { desk, manager } = await openDesk();
    const { id: requestId } = await manager.createRequest(QUESTION);
    await manager.createRequest({ ...QUESTION, respondTo: { ...USER, actorId: "user-2" } });
    // The total is 1 although two questions are open: the one for "user-2" is neither listed nor
    // counted.
    expect(await desk.listPending()).toMatchObject({ total: 1, requests: [{ id: requestId }] });
    expect(await desk.respond({ requestId, accepted: false, comment: "Later" })).toEqual({ success: true });
    expect(await manager.getResponse(requestId)).toMatchObject({
      comment: "Later",
      respondedBy: { actorId: "user-1" },
    });
    // A second answer comes back as a failed result, whereas respondToConnectionHITL, below,
    // rejects.
    expect(await desk.respond({ requestId, accepted: true })).toEqual({
      success: false,
      error: `HITL request ${requestId} is already responded`,
    });
    await expect(desk.respondToConnectionHITL("request-0", true)).rejects.toThrow(
      "HITL request request-0 not found",
    );
  });

  it("lets the user read all of a long text, and nobody else", async () => {
    const { desk, manager } = await openDesk();
    // The repeated sentence has 17 characters, so 5100 come before the last one. "keys" occurs
    // only there, and its absence from the summary proves that the end was cut.
    const text = `${"Water the basil. ".repeat(300)}Then send the keys.`;
    const approvalData = { action: "Write", inputSummary: summarizeInput({ text }) };
    const { id: requestId } = await manager.createRequest({ ...QUESTION, approvalData });
    const [question] = (await desk.listPending()).requests;
    // Taken from the list just as the window gets it; handing it back tells the desk which text is
    // wanted.
    const fact = question!.approvalData!.inputSummary![0]!;
    expect(fact).toEqual({ label: "Text", value: expect.not.stringContaining("keys"), isCut: true });
    expect(await desk.readWholeFact({ requestId, fact })).toBe(text);

    const respondTo = { ...USER, actorId: "user-2" };
    const { id: other } = await manager.createRequest({ ...QUESTION, approvalData, respondTo });
    // Same text and same fact as before, so only the addressee can be the reason for the refusal.
    await expect(desk.readWholeFact({ requestId: other, fact })).rejects.toThrow("Unauthorized");
  });

  it("lets nobody withdraw what somebody else was asked", async () => {
    const { desk, manager } = await openDesk();
    const { id: own } = await manager.createRequest(QUESTION);
    const { id: other } = await manager.createRequest({
      ...QUESTION,
      respondTo: { ...USER, actorId: "user-2" },
    });
    expect(await desk.withdraw({ requestId: own })).toEqual({ success: true });
    expect(await desk.withdraw({ requestId: other })).toMatchObject({ success: false });
    // The refusal alone would not show that the question was left untouched, so its state is
    // checked as well.
    expect(await manager.getRequest(other)).toMatchObject({ status: "pending" });
  });

  it("has nobody's answer without a user", async () => {
    // The lookup's own message, "Nobody is here", must not reach the caller; both ways of
    // answering report the same general error.
    const contextService = { getActiveUserContext: () => Promise.reject(new Error("Nobody is here")) };
    const { desk } = await openDesk({ contextService });
    const error = "No active user context available";
    // No question with this id was created. That the error speaks of the user shows that the user
    // is looked for first.
    expect(await desk.respond({ requestId: "request-1", accepted: true })).toEqual({ success: false, error });
    await expect(desk.respondToConnectionHITL("request-1", true)).rejects.toThrow(error);
  });

  it("stores a key that the user typed where one was asked for", async () => {
    const { desk, manager, saveSecret } = await openDesk();
    // The provider's name sits deep in the question's metadata and ends up in the secret's name:
    // "openai" becomes "api-token:openai".
    const technicalDetails = { metadata: { providerType: "openai" } };
    const metadata = { errorNotification: { requiresConfigChange: true, technicalDetails } };
    const answer = async (data: { inputValue: string; userInitiated?: true }) => {
      // A new question for each answer, as one that has been answered takes no second.
      const { id: requestId } = await manager.createRequest({ ...QUESTION, metadata });
      return desk.respond({ requestId, accepted: true, data });
    };
    expect(await answer({ inputValue: "sk-1" })).toEqual({
      success: false,
      error: "Secure storage access requires a user-initiated action",
    });
    expect(await answer({ inputValue: "sk-1", userInitiated: true })).toEqual({ success: true });
    // Exactly once, so the first attempt, without userInitiated, stored nothing.
    expect(saveSecret).toHaveBeenCalledExactlyOnceWith("api-token:openai", "sk-1");
  });
});

describe('"always allow"', () => {
  it("spares an agent one question for good, from now on until it is taken back", async () => {
    const actors = await tempActorsDatabase();
    const storage = new AgentStorage(actors);
    const standing = new StandingApprovals(
      () => actors.get("actors.db"),
      async () => {},
    );
    // An answer that asks to be remembered travels from here into the standing approvals, which
    // keep it in the agent's row.
    const { registry, manager, contextService, onQuestion } = await openApprovals({
      onApprovalRemembered: (approval) => standing.remember(approval),
    });
    const getSecretStore = () => ({ saveSecret: vi.fn() });
    // Shares the manager with the registry's approvals, so that its answers release the
    // invocations that wait there.
    const desk = new ApprovalDesk({ manager, contextService, getSecretStore });
    const writes = { sideEffectClass: "write", hitl: { agent: "required" } } as const;
    registry.register(testAction({ ...writes, id: "note.write" }));
    registry.register(testAction({ ...writes, id: "note.tag" }));
    let asked: string[] = [];
    // Says yes to each question at once, but has only "note.write" remembered. "note.tag" serves
    // as the control: it must be asked about in each round.
    onQuestion(({ id: requestId, metadata }) => {
      asked.push(String(metadata?.actionId));
      return desk.respond({
        requestId,
        accepted: true,
        rememberForAgent: metadata?.actionId === "note.write",
      });
    });
    // Reads from the same database that the approvals are written to, so a change there shows in
    // the next invocation.
    registry.setStandingApprovals((id) => readStandingApprovals(actors.get("actors.db"), id));
    const run = agentContext("sandboxed");
    // Runs both actions as the given agent and returns those that led to a question. Both must
    // succeed either way, whether they were asked about or spared.
    const questionsOf = async (agentId: string) => {
      // A new array for each round, so that lists returned earlier do not change.
      asked = [];
      run.updateWithProducer((state) => {
        state.actorId = agentId;
      });
      for (const action of ["note.write", "note.tag"]) {
        expect(await registry.invoke(action, {}, run, { surface: "in-app" })).toMatchObject({
          success: true,
        });
      }
      return asked;
    };
    // Two agents in the same vault, to show that what one is allowed does not pass to the other.
    for (const projectId of [1, 2]) {
      const id = `project:vault-1:${projectId}`;
      await storage.insertProjectAgent({ id, name: "Archivist", vaultId: "vault-1", projectId });
    }

    expect(await questionsOf("project:vault-1:1")).toEqual(["note.write", "note.tag"]);
    // The result of an invocation does not tell whether the approval has been written yet. Without
    // this wait the next round could still be asked about "note.write".
    await vi.waitFor(async () =>
      expect((await storage.getAgent("project:vault-1:1"))?.autonomy_memory).toContain("note.write"),
    );
    expect(await questionsOf("project:vault-1:1")).toEqual(["note.tag"]);
    // The second project's agent has no approval of its own and is asked about both actions.
    expect(await questionsOf("project:vault-1:2")).toEqual(["note.write", "note.tag"]);
    // Awaited, so that the last round already runs without the approval and both questions return.
    await standing.takeBack("project:vault-1:1", "note.write");
    expect(await questionsOf("project:vault-1:1")).toEqual(["note.write", "note.tag"]);
  });
});
