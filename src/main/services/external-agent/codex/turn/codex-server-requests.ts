/*
 * Routes each request of the program by its method and returns what it is to be answered, or
 * throws. Tool calls go to the tool bridge, questions go to the user through the approval bridge,
 * and the program's own commands, file changes and permissions are refused without asking. Along
 * the way it emits events in pairs, a request and its outcome, which share the same references.
 * The only state is the bridges and the emitter, both set at construction.
 */
import { randomUUID } from "node:crypto";
import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { RuntimeApprovalResult } from "../../launch/external-runtime-approval-bridge.ts";
import type { ExternalToolResult, ExternalTurnStartContext } from "../../runtime/external-runtime-adapter.ts";
import type { CodexServerRequest } from "../client/codex-app-server-client.ts";
import {
  type ApprovalRefs,
  approvalRefsForServerRequest,
  isFilledText,
  mapApprovalResolution,
} from "./codex-approvals.ts";
import { buildCodexQuestionApproval, readCodexQuestions, readQuestionAnswer } from "./codex-questions.ts";
import { CODEX_TOOL_NAMESPACE } from "./codex-turn-params.ts";

type Emit = (type: ExternalAgentEventType, fields: Readonly<PlainRecord>) => void;

const DEFAULT_PROMPT = "The external runtime requested user input before continuing.";

/** Answers what the program asks for during one turn: the vault's tools and the user's word, and nothing else. */
export class CodexServerRequests {
  /**
   * Either bridge may be missing: a tool call then throws, while a question is answered with no
   * answers.
   */
  readonly #bridges: Pick<ExternalTurnStartContext, "toolBridge" | "approvalBridge">;
  readonly #emit: Emit;

  constructor(bridges: Pick<ExternalTurnStartContext, "toolBridge" | "approvalBridge">, emit: Emit) {
    this.#bridges = bridges;
    this.#emit = emit;
  }

  async handleServerRequest(request: CodexServerRequest): Promise<unknown> {
    const params = isRecord(request.params) ? request.params : {};
    switch (request.method) {
      case "item/tool/call":
        return this.#callTool(params);
      case "item/tool/requestUserInput":
        return this.#handleUserInputApprovalRequest(request, params);
      case "item/commandExecution/requestApproval":
      case "item/fileChange/requestApproval":
        this.#refuseNativeCapability(request);
        return { decision: "decline" };
      case "item/permissions/requestApproval":
        this.#refuseNativeCapability(request);
        // Each method has its own form of refusal: here it is an empty set of permissions, where
        // commands and file changes get a decision.
        return { permissions: {}, scope: "turn", strictAutoReview: true };
      default:
        throw new Error(`Unsupported codex server request: ${request.method}`);
    }
  }

  async #callTool(params: PlainRecord): Promise<PlainRecord> {
    const { namespace, tool, arguments: input, callId } = params;
    // A missing or empty namespace passes. Another one is refused before any event goes out.
    if (isFilledText(namespace) && namespace !== CODEX_TOOL_NAMESPACE) {
      throw new Error(`Unsupported external agent tool namespace: ${namespace}`);
    }
    const toolName = typeof tool === "string" ? tool : "";
    const args = isRecord(input) ? input : {};
    const vendorCallId = isFilledText(callId) ? callId : undefined;
    // Spread into both events, so that a completion finds its request. Without a callId, the
    // random part keeps two calls of the same tool apart.
    const call = {
      toolName,
      toolCallId: vendorCallId ?? `${toolName}-${randomUUID()}`,
      ...(vendorCallId !== undefined && { vendorCallId }),
    };
    // Goes out before the tool runs. If the bridge is missing or the call throws, the error goes
    // to the caller and no TOOL_COMPLETED follows.
    this.#emit(ExternalAgentEventType.TOOL_REQUESTED, { ...call, args });
    const { toolBridge } = this.#bridges;
    if (!toolBridge) throw new Error("External agent tool bridge is not available");
    const answer = await toolBridge.callTool(toolName, args);
    const { privateMeta } = answer;
    const isError = answer.isError === true;
    // The private part goes into the event alone: the text for the program is built from this
    // result, which doesn't have it.
    const result = withoutPrivateParts(answer);
    this.#emit(ExternalAgentEventType.TOOL_COMPLETED, {
      ...call,
      isError,
      result,
      ...(privateMeta && { privateMeta }),
    });
    const text = JSON.stringify(inOneForm(result, answer.readAs));
    // A tool that reports an error is still a regular answer, with success false and its content
    // for the model to read.
    return { success: !isError, contentItems: [{ type: "inputText", text }] };
  }

  /** What the program can do by itself isn't for the user to allow: the vault's conversations don't have it. */
  #refuseNativeCapability(request: CodexServerRequest): void {
    // Taken once for both events, as a second call could make up another approvalId.
    const refs = approvalRefsForServerRequest(request);
    this.#emitApprovalRequested(refs);
    this.#emitApprovalResolved(refs, { status: "rejected", reason: "provider_native_capability_denied" });
  }

  async #handleUserInputApprovalRequest(
    request: CodexServerRequest,
    params: PlainRecord,
  ): Promise<{ readonly answers: PlainRecord }> {
    const refs = approvalRefsForServerRequest(request);
    const prompt = isFilledText(params.prompt) ? params.prompt : DEFAULT_PROMPT;
    // Read before the request is emitted: malformed questions throw here and leave no approval
    // pending.
    const questions = readCodexQuestions(params, prompt);
    this.#emitApprovalRequested(refs);
    // Closes the pair of events and gives back no answers at all, even if some questions were
    // already answered.
    const refuse = (outcome: RuntimeApprovalResult) => {
      this.#emitApprovalResolved(refs, outcome);
      return { answers: {} };
    };
    const { approvalBridge } = this.#bridges;
    if (!approvalBridge) return refuse({ status: "rejected", reason: "hitl_unavailable" });
    // Answers are kept as they were typed, and no tool of the vault needs a secret.
    if (questions.some(({ isSecret }) => isSecret)) {
      return refuse({ status: "rejected", reason: "secret_input_denied" });
    }

    const answers: [string, { readonly answers: readonly string[] }][] = [];
    // Questions are put one at a time, and the first that isn't approved ends it: if the second of
    // three is rejected, the third is never shown and the first answer is dropped.
    for (const [index, question] of questions.entries()) {
      const setting = { ...refs, prompt, index, count: questions.length };
      const outcome = await approvalBridge.requestApproval(buildCodexQuestionApproval(question, setting));
      if (outcome.status !== "approved") return refuse(outcome);
      // Without an answer, null or undefined, the question is left out of the result. A single 3
      // becomes ["3"], and a list keeps its entries as texts.
      const answer = readQuestionAnswer(outcome.data, question.id);
      // The program drops all answers unless each is a list.
      if (answer != null) answers.push([question.id, { answers: [answer].flat().map(String) }]);
    }
    // One resolution stands for all the questions, just as one request did.
    this.#emitApprovalResolved(refs, { status: "approved" });
    return { answers: Object.fromEntries(answers) };
  }

  #emitApprovalRequested(refs: ApprovalRefs): void {
    this.#emit(ExternalAgentEventType.APPROVAL_REQUESTED, { ...refs, status: "pending" });
  }

  #emitApprovalResolved(refs: ApprovalRefs, outcome: RuntimeApprovalResult): void {
    // The outcome's fields come last and give the event its status, such as "denied" for a
    // rejected one.
    this.#emit(ExternalAgentEventType.APPROVAL_RESOLVED, { ...refs, ...mapApprovalResolution(outcome) });
  }
}

/**
 * Picks fields by name instead of removing the private one, so a field added to the answer later
 * stays out until it is listed here.
 */
function withoutPrivateParts({ content, structuredContent, isError }: ExternalToolResult) {
  return { content, ...(isError && { isError }), ...(structuredContent && { structuredContent }) };
}

/** The program's model reads all that it is given: once, what both forms of an answer say. */
function inOneForm(
  result: ReturnType<typeof withoutPrivateParts>,
  form: ExternalToolResult["readAs"],
): PlainRecord {
  // If the structured content is {"a":1} and the first text is the same JSON, the text is dropped.
  // If they differ and readAs doesn't choose a form, both are kept.
  const { content, structuredContent, ...others } = result;
  if (!structuredContent || form === "text") return { ...others, content };
  const isSame = form === "structuredContent" || content[0]?.text === JSON.stringify(structuredContent);
  return isSame ? { ...others, structuredContent } : result;
}
