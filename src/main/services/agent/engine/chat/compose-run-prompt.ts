/*
 * Puts together the system prompt of a run, as one text and as the list of contributions behind
 * it. Project identity, scope manifest, project contributions and remembered facts are fetched at
 * the same time. Rules, agent instructions, framing and conditions go first into the list, then
 * facts, then what the project adds. Instructions lose the lines of tools that aren't offered in
 * this conversation.
 */
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { isOfferedToAgent } from "../../../action-registry/is-offered-to-agent.ts";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import { resolveProjectIdentityContribution } from "../../memory/context/project/project-identity.ts";
import { resolveProjectScopeManifestContribution } from "../../memory/context/project/project-scope-manifest.ts";
import { compose } from "../../memory/context/prompt/compose-prompt.ts";
import type { PromptContribution } from "../../memory/context/prompt/prompt-contribution.ts";
import type { DescribedPrompt } from "../../memory/context/receipt/describe-prompt.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import { ANSWERING_RULES } from "./answering-rules.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { noteConditions, type QuestionConditions } from "./note-conditions.ts";
import { type ProjectPromptRequest, resolveProjectPromptContributions } from "./project-prompt.ts";
import { recallFacts } from "./recall-facts.ts";

/** The system prompt of a run, and what it is made of. */
export type RunPrompt = Omit<DescribedPrompt, "promptVersion">;

interface RunPromptRequest extends ProjectPromptRequest, QuestionConditions {
  readonly agent: ResolvedAgent;
  readonly datastoreScope?: DatastoreScope | undefined;
}

/** Who the assistant is, and what holds in the project that it works for. */
export async function composeRunPrompt(
  { agent, datastoreScope, ...request }: RunPromptRequest,
  { threads, stores, actionRegistry }: Pick<ChatRunnerParts, "threads" | "stores" | "actionRegistry">,
): Promise<RunPrompt> {
  const { scopeParams, vaultId, earlierAttachments, executionId, hasTool } = request;
  // Facts can come from anywhere in the vault.
  const recall = async () => (datastoreScope ? [] : recallFacts(stores.connection, vaultId, hasTool));
  // Only the facts go through attemptStage, and an empty list stands in if it yields nothing. A
  // failure of any other lookup fails the whole prompt.
  const [identity, manifest, project, facts = []] = await Promise.all([
    resolveProjectIdentityContribution({ scopeParams, vaultId }),
    resolveProjectScopeManifestContribution({ scopeParams, vaultId, datastoreScope }),
    resolveProjectPromptContributions(request, threads),
    attemptStage(executionId, "Failed to recall remembered facts", recall),
  ]);
  const framing = [identity, manifest].filter((contribution) => contribution !== null);
  const conditions = noteConditions({ earlierAttachments, scopeParams });
  // Any datastore scope counts as a limit, the same condition under which no facts are recalled
  // above.
  const offer = { agentId: agent.config.id, isLimited: datastoreScope !== undefined };
  // Without a registry there is nothing to ask, so every tool line is kept.
  const isOffered = actionRegistry ? isOfferedToAgent(actionRegistry, offer) : () => true;
  const standing = [...ANSWERING_RULES, toContribution(agent, isOffered), ...framing, ...conditions];
  const promptContributions = [...standing, ...facts, ...project.contributions];
  return {
    baseSystemPrompt: compose(promptContributions),
    promptContributions,
    promptLayer: project.promptLayer,
  };
}

/** The default instructions have a line for each tool that they recommend. Some can't be used in every conversation. */
const TOOL_LINE = /^[^\S\n]*<tool name="([\w.]+)">.*<\/tool>\n/gm;

function toContribution(
  { config }: ResolvedAgent,
  isOffered: (actionId: string) => boolean,
): PromptContribution {
  // The match includes indentation and line break, so a dropped line leaves no gap. For a line
  // with <tool name="fs.workspace.read">, the id passed on is fs.workspace.read. A tool element
  // that spans several lines, has a hyphen in its name or ends the text without a line break
  // doesn't match and stays.
  const content = config.instructions.replace(TOOL_LINE, (line, id: string) => (isOffered(id) ? line : ""));
  return {
    id: `agent.${config.id}.instructions`,
    source: "agent-instructions",
    content,
    tier: "system",
    priority: 0,
    mutableBy: "system",
  };
}
