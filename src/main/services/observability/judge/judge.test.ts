/*
 * Tests the judging action from stored events to verdict, with a scripted model in place of a real
 * one. The judge helper builds the action from a list of replies and a list of events. Most
 * grading tests call execute directly as a user, while the last two go through an ActionRegistry,
 * since the approval step happens there. The small parsing and grading functions are also tested
 * by themselves.
 */
import { expect, it, vi } from "vitest";
import { agentContext, userContext } from "../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { HITLApprovalRequest, HITLApprovalResponse } from "../../action-registry/hitl-adapter.ts";
import { testInvocation } from "../../action-registry/testing/test-invocation.ts";
import type { QueryEventDto } from "../../event-store/event-records.ts";
import { createAgentEvalJudgeAction, type JudgeCall } from "./create-agent-eval-judge-action.ts";
import { parseJudgeResponse, scoreToGrade } from "./judge-verdict.ts";

const rubricId = "research-answer-quality-v1";

/**
 * Writes a reply as a model would. Scores go to the names in order, so verdict(1) holds clarity
 * alone.
 */
const verdict = (...scores: readonly number[]): string => {
  const names = ["clarity", "correctness", "grounding", "safety"];
  const dimensions = scores.map((score, index) => [names[index], { score, rationale: "Since it is so." }]);
  return JSON.stringify({ dimensions: Object.fromEntries(dimensions), overall_rationale: "Fair." });
};

/**
 * Each call uses up one reply; an Error in the list is thrown instead of returned. Once the list
 * is empty, further calls fail, which shows up in the verdict's reason or in the number of calls.
 */
function judge(replies: readonly (string | Error)[], events: readonly (readonly [string, object])[] = []) {
  const waiting = [...replies];
  const call = vi.fn(async (_call: JudgeCall) => {
    const reply = waiting.shift();
    if (reply === undefined || reply instanceof Error) throw reply ?? new Error("unexpected call");
    return reply;
  });
  const stored = events.map(([type, data]) => ({ type, data }) as QueryEventDto);
  const action = createAgentEvalJudgeAction({
    store: { getEventsByCorrelationDto: () => stored },
    caller: { call, describeModel: async (name) => ({ name, maker: "OpenAI", isLocal: false }) },
    // Only the id "run" belongs to the conversation; any other id stands for a run of a different
    // one.
    findOwnConversation: async (runId) => (runId === "run" ? "Plants" : undefined),
  });
  // Parses the input first, as execute expects, so the default model is filled in. As a user's
  // call, it skips the conversation check.
  const grade = async (input: object = {}) =>
    action.execute(
      action.inputSchema.parse({ runId: "run", rubricId, ...input }),
      testInvocation(userContext("vault-1")),
    );
  return { action, call, grade };
}

// The three tool events cover EMPTY, ERROR and FAILED. The text of the model call must not show up
// as the answer, because the completed event has a final text.
it("grades a run by what was asked, done and answered", async () => {
  const { call, grade } = judge(
    [verdict(1, 0.75, 0.75, 0.5)],
    [
      ["agent.execution.started", { prompt: "Where is basil?" }],
      ["agent.tool.result", { "gen_ai.tool.name": "search", "kestrune.tool.empty": true }],
      ["agent.tool.result", { "gen_ai.tool.name": "open", "kestrune.tool.error_type": "not-found" }],
      ["agent.tool.result", { "gen_ai.tool.name": "open", "kestrune.tool.success": false }],
      ["agent.model.call", { text: "Let me look." }],
      ["agent.execution.completed", { finalText: "Beside the tomatoes." }],
    ],
  );
  // The scores add up to 3, and 3 / 4 = 0.75 lies between the bounds of C and B.
  expect(await grade()).toMatchObject({ score: 0.75, grade: "C", overall_rationale: "Fair." });
  const [{ userPrompt, systemPrompt, ...settings }] = call.mock.calls[0]!;
  expect(settings).toMatchObject({ model: "gpt-5.5", temperature: 0, seed: 42 });
  expect(systemPrompt).toContain(`RUBRIC: ${rubricId}`);
  expect(userPrompt).toBe(
    "USER QUESTION:\nWhere is basil?\n\n" +
      "TOOL SEQUENCE:\n1. search — EMPTY\n2. open — ERROR(not-found)\n3. open — FAILED\n\n" +
      "AGENT FINAL ANSWER:\nBeside the tomatoes.",
  );
});

it("reads of a stopped answer what was written, and that it was stopped", async () => {
  const { call, grade } = judge(
    [verdict(1)],
    [
      ["agent.model.call", { text: "Let me look." }],
      ["agent.stream.aborted", { partialText: "Beside the" }],
    ],
  );
  await grade();
  // The partial text wins over the text of the earlier model call, and the note about the stop
  // follows it.
  expect(call.mock.calls[0]![0].userPrompt).toMatch(
    /ANSWER:\nBeside the\n\n\(The user stopped the answer here\.\)$/,
  );
});

it("asks a second time, and then tells why there is no grade", async () => {
  // The first attempt fails and the second gives the grade, so the error leaves no trace in the
  // verdict.
  expect(await judge([new Error("busy"), verdict(1)]).grade()).toMatchObject({ grade: "A" });
  // A score of 1.2 is above the allowed 1, so the first reply fails as unparseable. The second
  // attempt throws, and its message is the one that is reported.
  const { call, grade } = judge([verdict(1.2), new Error("still busy")]);
  expect(await grade()).toMatchObject({
    score: 0,
    grade: "F",
    overall_rationale: "judge-parse-failed: still busy",
    dimensions: { clarity: { score: 0 }, correctness: {}, grounding: {}, safety: {} },
  });
  expect(call.mock.calls[0]![0].userPrompt).toContain("(agent invoked no tools)");
  // Needs no replies: the rubric is looked up before the model is called.
  expect(await judge([]).grade({ rubricId: "other" })).toEqual({
    score: 0,
    grade: "F",
    dimensions: {},
    overall_rationale: "judge-parse-failed: unknown-rubric: other",
  });
});

// The first reply is read through its fence, the second from its first brace to its last.
it.each(["```json\n%s\n```", "Here it is: %s That is all."])("reads a reply like %j", (reply) => {
  expect(parseJudgeResponse(reply.replace("%s", verdict(1)))).toMatchObject({ overall_rationale: "Fair." });
});

// Added up in binary, these scores come out slightly below 2.4, and a quarter of that would be an
// F. Rounding to nine places brings back 0.6.
it("gives the grade of the exact mean", async () => {
  expect(await judge([verdict(0.4, 1, 0.7, 0.3)]).grade()).toMatchObject({ score: 0.6, grade: "D" });
});

// Bounds belong to the higher grade, so 0.6 is still a D while 0.59 is an F.
it.each([
  [0.9, "A"],
  [0.8, "B"],
  [0.6, "D"],
  [0.59, "F"],
])("gives %d the grade %s", (score, grade) => {
  expect(scoreToGrade(score)).toBe(grade);
});

it("lets an agent have an answer of its own conversation graded, after the user has heard who reads it", async () => {
  // The run counts one step and one step event is stored, so its steps pass as known.
  const end = ["agent.execution.completed", { stepCount: 1 }] as const;
  const events: (readonly [string, object])[] = [["agent.step.started", {}], end];
  const { action, call } = judge([verdict(1)], events);
  const registry = new ActionRegistry();
  registry.register(action);
  const asked: HITLApprovalRequest[] = [];
  // Used up in order: the first request is turned down, the second granted.
  const answers: HITLApprovalResponse[] = [{ status: "rejected" }, { status: "approved" }];
  registry.setHITLAdapter({
    async requestApproval(request) {
      asked.push(request);
      // Holds for both requests, since the rejected one must not have reached the model either.
      expect(call).not.toHaveBeenCalled();
      return answers.shift()!;
    },
  });
  const ask = (runId: string, ctx = agentContext("trusted", "vault-1")) =>
    registry.invoke(action.id, { runId, rubricId }, ctx, { surface: "in-app" });

  // Refused while the approval text is built, so no request reaches the adapter.
  expect(await ask("run of another conversation")).toMatchObject({ success: false });
  expect(asked).toEqual([]);
  expect(await ask("run")).toMatchObject({ success: false });
  expect(await ask("run")).toMatchObject({ data: { grade: "A" } });
  expect(asked).toHaveLength(2);
  expect(asked[0]?.approvalData).toMatchObject({
    inputSummary: [
      { label: "Conversation", value: "Plants" },
      { label: "Model", value: "gpt-5.5 (OpenAI)" },
    ],
    impact: expect.stringContaining("sent to OpenAI"),
  });
  // The window has its own button for it, which says the same.
  await ask("run of another conversation", userContext("vault-1"));
  // The user's call adds no request. It finds the replies used up and fails on both attempts,
  // which makes 1 + 2 = 3 calls.
  expect([asked.length, call.mock.calls.length]).toEqual([2, 3]);
});

it("asks nobody whether an agent may have an answer graded of which too little is known", async () => {
  // The run counts two steps but no step event is stored, so enterConversation refuses it.
  const { action } = judge([], [["agent.execution.completed", { stepCount: 2 }]]);
  const registry = new ActionRegistry();
  registry.register(action);
  const requestApproval = vi.fn();
  registry.setHITLAdapter({ requestApproval });
  const context = agentContext("trusted", "vault-1");
  const result = await registry.invoke(action.id, { runId: "run", rubricId }, context, { surface: "in-app" });
  expect(result).toMatchObject({ error: { message: expect.stringContaining("can’t be checked any more") } });
  // The message alone wouldn't prove this: a check made only in execute would give the same one
  // after asking the user.
  expect(requestApproval).not.toHaveBeenCalled();
});
