import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { type HasTool, NOTHING_READS_ON } from "../../../vault-query/reading/tell-part.ts";
import type { TurnAttachmentResolution } from "../../attachments/resolution/turn-attachment-input.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { composeRunPrompt, type RunPrompt } from "./compose-run-prompt.ts";
import { describeAttachments } from "./describe-attachments.ts";
import { findUsableTools, narrowScopeOfTools } from "./narrow-scope-of-tools.ts";
import { offerEarlierAttachments } from "./offer-earlier-attachments.ts";
import {
  type LiveAttachmentRequest,
  prepareLiveAttachmentContextForRun,
} from "./prepare-live-attachment-context.ts";
import { prepareModelOfConversation } from "./prepare-model-of-conversation.ts";
import {
  type RuntimeScopeAuthority,
  resolveRuntimeScopeAuthority,
} from "./resolve-runtime-scope-authority.ts";
import { buildBridgedToolsForRun, type RunToolbox } from "./run-toolbox.ts";
import { budgetOf } from "./share-room.ts";
import type { StartedChat } from "./started-chat.ts";

export interface RunNeeds extends RunToolbox {
  readonly model: ResolvedRunModel;
  readonly scope: RuntimeScopeAuthority;
  readonly prompt: RunPrompt;
  readonly attachments: TurnAttachmentResolution | undefined;
  /** What reads on in all that the model is given. */
  readonly hasTool: HasTool;
}

/** Who answers and under which rules, with which tools, and what the user has attached. */
export async function gatherRunNeeds(parts: ChatRunnerParts, chat: StartedChat): Promise<RunNeeds> {
  const { executionId, input, agent } = chat;
  const { agentId, threadId, vaultId, prompt: userQuery, attachmentRefs = [] } = input;
  const run = { executionId, agentId, threadId, vaultId };
  const [model, scope] = await Promise.all([
    prepareModelOfConversation(parts, chat),
    resolveRuntimeScopeAuthority({ ...run, requestedScopeParams: input.scopeParams }, parts.threads),
  ]);
  const { scopeParams, scopeAuthority } = scope;
  const datastoreScope = narrowScopeOfTools({ ...scope, vaultId, threadId }, parts.database);
  const toolbox = await buildBridgedToolsForRun(parts, {
    agent,
    model,
    datastoreScope,
    runVaultId: vaultId,
    runExecutionId: executionId,
  });
  const hasTool = findUsableTools(scopeParams, toolbox.tools.hasTool);
  const projectId = scopeParams.projectId?.toString() ?? null;
  const { inputBudget } = budgetOf(agent, model, {}).allocation;
  const answer = { executionId, vaultId, threadId, projectId, datastoreScope, inputBudget };
  // Before this question's own files are kept.
  const earlierAttachments = await offerEarlierAttachments(toolbox.tools, answer, parts);
  const [attachments, prompt] = await Promise.all([
    keepAttachments(parts, chat, {
      ...run,
      attachmentRefs,
      scopeAuthority,
      effectiveScopeParams: scopeParams,
      projectId,
      modelFileCapabilities: model.modelInfo?.fileCapabilities,
      hasTool,
    }),
    composeRunPrompt(
      { ...run, agent, scopeParams, datastoreScope, userQuery, hasTool, inputBudget, earlierAttachments },
      parts,
    ),
  ]);
  toolbox.tools.load(listReadingTools(attachments));
  return { model, scope, attachments, prompt, hasTool, ...toolbox };
}

/** What the model needs from the start, to read on in what was too long. */
function listReadingTools(
  { entries }: Pick<TurnAttachmentResolution, "entries"> = { entries: [] },
): string[] {
  return entries.flatMap(({ readsOn }) => (readsOn && readsOn !== NOTHING_READS_ON ? [readsOn.tool] : []));
}

/** The question remembers its files: they can be opened later, and go with it when it is asked again. */
async function keepAttachments(
  parts: ChatRunnerParts,
  { executionId, input }: StartedChat,
  request: LiveAttachmentRequest,
): Promise<TurnAttachmentResolution | undefined> {
  const resolution = await prepareLiveAttachmentContextForRun(request, parts);
  if (resolution) {
    const attachments = describeAttachments(request.attachmentRefs, resolution);
    await parts.turnKeeper.persistQuestion({ executionId, ...input, attachments });
    parts.publisher.publish(AgentEventType.THREAD_UPDATED, { threadId: request.threadId });
  }
  return resolution;
}
