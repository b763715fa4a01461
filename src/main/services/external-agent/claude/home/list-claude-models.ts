/*
 * Asks the Claude program which models it supports and tidies the answer. The policy and the
 * client's abilities are checked first, so a refusal costs no launch preparation. The query
 * carries the same managed options as other requests, and what comes back is trimmed and freed of
 * duplicates.
 */
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import type { ExternalLiveModel } from "../../runtime/external-runtime-adapter.ts";
import {
  type ClaudeAgentClient,
  type ClaudeModel,
  claudeAgentClient,
} from "../client/claude-agent-client.ts";
import { buildClaudeManagedOptions } from "./claude-managed-query.ts";
import { ClaudeSubscriptionPolicyGate } from "./claude-subscription-policy-gate.ts";
import { chooseClaudeExecutable } from "./locate-claude-executable.ts";
import { type ClaudeRuntimeOptions, prepareClaudeLaunch } from "./prepare-claude-launch.ts";

export interface ClaudeModelListOptions extends ClaudeRuntimeOptions {
  readonly policyGate?: ClaudeSubscriptionPolicyGate | undefined;
  readonly sdkClient?: ClaudeAgentClient | undefined;
}

/** None where the subscription may not be used. Whatever goes wrong is thrown. */
export async function listClaudeModels(
  instance: ProviderInstance,
  options: ClaudeModelListOptions = {},
): Promise<readonly ExternalLiveModel[]> {
  const { sdkClient = claudeAgentClient } = options;
  const policyGate = options.policyGate ?? new ClaudeSubscriptionPolicyGate();
  // The policy only stops instances set to "subscription"; others go on whatever it says.
  if (instance.billingPreference === "subscription" && !policyGate.isSubscriptionUseAllowed()) return [];
  // Listing is optional for a client, and one without it yields an empty list, not an error.
  if (!sdkClient.listSupportedModels) return [];
  const { instance: prepared, env } = await prepareClaudeLaunch(instance, options);
  const models = await sdkClient.listSupportedModels({
    prompt: "List supported models.",
    options: {
      ...buildClaudeManagedOptions(),
      cwd: prepared.workingDirectory ?? process.cwd(),
      env,
      pathToClaudeCodeExecutable: chooseClaudeExecutable(instance),
    },
  });
  return normalizeModels(models);
}

/**
 * The map keeps the order of first appearance. From " opus " and "opus" comes one entry with the
 * id "opus", labelled by the first, and a blank label is left out.
 */
function normalizeModels(listed: readonly ClaudeModel[]): ExternalLiveModel[] {
  const models = new Map<string, ExternalLiveModel>();
  for (const { value, displayName: label } of listed) {
    const id = value.trim();
    const displayName = label?.trim();
    if (id && !models.has(id)) models.set(id, { id, ...(displayName && { displayName }) });
  }
  return [...models.values()];
}
