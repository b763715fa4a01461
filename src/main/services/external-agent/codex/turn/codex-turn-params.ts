/*
 * Builds the parameters for starting a thread and for starting a turn in it. The thread sets what
 * holds throughout: the model, the configuration, the instructions and the tools. A turn brings
 * its prompt and images, and needs the id of a thread that has been started. Both state the
 * workspace and the approval policy.
 */
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { composeExternalTurnPrompt } from "../../prompt/compose-external-turn-prompt.ts";
import { CONVERSATION_INSTRUCTIONS } from "../../prompt/conversation-instructions.ts";
import type { ExternalTool } from "../../runtime/external-runtime-adapter.ts";
import type { ExternalTurnRequest } from "../../runtime/external-turn-request.ts";
import {
  buildAgentSettings,
  buildCodexManagedConfig,
  CODEX_APPROVAL_POLICY,
  CODEX_SANDBOX_POLICY,
} from "../home/codex-managed-config.ts";

/**
 * Has to be the same in the tools offered, in the instructions that name them and in the check on
 * incoming calls, which refuses any other name.
 */
export const CODEX_TOOL_NAMESPACE = "kestrune";

/** Models that are gone, and what answers in their place. */
const SUCCESSORS: ReadonlyMap<string, string> = new Map([["gpt-5-codex", "gpt-5.5"]]);

export interface ThreadStart {
  readonly request: Pick<ExternalTurnRequest, "model">;
  readonly instance: Pick<ProviderInstance, "model">;
  readonly workspace: string;
  readonly tools: readonly ExternalTool[];
  /** What the program has answered when it was greeted. */
  readonly greeting: unknown;
}

export function buildThreadStartParams(start: ThreadStart): PlainRecord {
  const { request, instance, workspace, tools, greeting } = start;
  // The request's model goes before the instance's. "gpt-5-codex" is sent as "gpt-5.5", a model
  // without a successor as it is, and null if neither names one.
  const model = request.model ?? instance.model;
  return {
    model: model === undefined ? null : (SUCCESSORS.get(model) ?? model),
    cwd: workspace,
    ...CODEX_APPROVAL_POLICY,
    sandbox: "read-only",
    serviceName: "kestrune",
    ephemeral: true,
    config: { ...buildCodexManagedConfig(), ...buildAgentSettings(greeting) },
    baseInstructions: CONVERSATION_INSTRUCTIONS,
    developerInstructions: describeTools(tools.map(({ name }) => name)),
    personality: null,
    dynamicTools: tools.map(({ name, description, inputSchema }) => ({
      namespace: CODEX_TOOL_NAMESPACE,
      name,
      description,
      inputSchema,
    })),
    experimentalRawEvents: false,
    persistExtendedHistory: false,
  };
}

export function buildTurnStartParams(
  request: ExternalTurnRequest,
  { threadId, workspace }: { readonly threadId: string; readonly workspace: string },
): PlainRecord {
  const text = composeExternalTurnPrompt(request);
  // Images are passed as paths, not as content, and follow the text. Without attachments the text
  // is the only input.
  const images = (request.attachmentInputs ?? []).map(({ path }) => ({ type: "localImage", path }));
  return {
    threadId,
    input: [{ type: "text", text, text_elements: [] }, ...images],
    cwd: workspace,
    ...CODEX_APPROVAL_POLICY,
    sandboxPolicy: CODEX_SANDBOX_POLICY,
  };
}

/**
 * An empty list needs its own sentence, or the model would be told of a namespace with nothing in
 * it. How to ask the person is said in both cases.
 */
function describeTools(names: readonly string[]): string {
  const tools =
    names.length > 0
      ? `The vault's tools are in the namespace ${CODEX_TOOL_NAMESPACE}: ${names.join(", ")}. Look things up with them instead of guessing.`
      : "You have none of the vault's tools in this conversation: answer from what it says.";
  return `${tools} If you need to know something from the person before you can go on, ask with request_user_input if you have it, or else in your answer: they see nothing that you send in any other way.`;
}
