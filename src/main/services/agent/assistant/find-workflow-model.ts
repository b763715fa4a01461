import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { DEFAULT_AGENT_ID } from "../agents/agent-configuration.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import { prepareRunModel } from "../runs/prepare-run-model.ts";

interface WorkflowModel {
  readonly provider: string;
  readonly modelId: string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Workflows read the vault: they send it to nobody but the provider that the user has chosen for the assistant. */
export async function findWorkflowModel(registry: AgentRegistry): Promise<WorkflowModel | undefined> {
  const agent = registry.getAgent(DEFAULT_AGENT_ID);
  if (!agent) return undefined;
  try {
    const { model, modelInfo, providerId } = await prepareRunModel(registry, agent);
    const provider = providerId ?? modelInfo?.provider;
    return provider ? { provider, modelId: model.modelId } : undefined;
  } catch (error) {
    logger.warn("The default agent has no model for workflows", { error: messageOf(error) });
    return undefined;
  }
}
