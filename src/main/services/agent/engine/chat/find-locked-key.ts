import { setImmediate as nextTurn } from "node:timers/promises";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import { findAnswerer } from "../../runs/find-answerer.ts";
import { type NamedModel, needsUnreadKey } from "../../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../../runs/resolve-agent-for-chat-run.ts";
import type { ThreadAuthority } from "../thread-authority.ts";
import { readWorkflowModel } from "../threads/read-workflow-model.ts";
import { readChatJobInput } from "./chat-job-input.ts";

export interface LockedKeyParts {
  readonly registry: AgentRegistry;
  readonly threads: Pick<ThreadAuthority, "getThreadMetadata">;
  readonly whenSecretsOpen: () => Promise<void>;
}

type PendingJob = Pick<AgentJob, "type" | "input" | "metadata">;

/** Whether a job has to wait until its provider's key can be read, as after a start of the application. */
export async function findLockedKey(
  parts: LockedKeyParts,
  job: PendingJob,
): Promise<{ readonly removal: Promise<void> } | undefined> {
  const model = await findModelOf(parts, job);
  if (!model || !(await needsUnreadKey(parts.registry.getProviderManager(), model))) return undefined;
  const removal = parts.whenSecretsOpen();
  // There is nothing to wait for where a key can't be read although all are unlocked.
  const areOpen = await Promise.race([removal.then(() => true), nextTurn(false)]);
  return areOpen ? undefined : { removal };
}

async function findModelOf(
  { registry, threads }: LockedKeyParts,
  job: PendingJob,
): Promise<NamedModel | undefined> {
  if (job.type === "workflow") return readWorkflowModel(job);
  if (job.type !== "chat") return undefined;
  const { agentId, threadId, modelId, providerId } = readChatJobInput(job);
  const agent = await resolveAgentForChatRun(registry, agentId);
  const conversation = (await threads.getThreadMetadata(threadId)) ?? {};
  return agent && findAnswerer(agent, { modelId, providerId, conversation });
}
