import type { OTelLoggerAdapter } from "../../../../core/logging/otel-logger-adapter.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import type { RunConfig } from "./run-config.ts";
import type { RunState } from "./run-result.ts";

/** Tells what a run begins with. */
export function announceRun(
  { model, vaultId, budgetConfig, telemetry, baseSystemPrompt: systemPrompt, question }: RunConfig,
  { resolvedTools, contextAssemblyReceipt, messages }: RunState,
  startedAt: number,
  logger: Pick<OTelLoggerAdapter, "info">,
): void {
  const { maxSteps, maxTotalTokens, softWallClockMs = null, maxWallClockMs } = budgetConfig;
  const toolNames = Object.keys(resolvedTools).toSorted();
  const described = { model: model.modelId, toolCount: toolNames.length };
  const limits = { maxSteps, maxTotalTokens, softWallClockMs, maxWallClockMs };
  logger.info("Agent run started", { ...described, budgetConfig: limits });
  const prompt = question ?? messageContentToText(messages.findLast(({ role }) => role === "user")?.content);
  telemetry?.publishExecutionStarted({ ...described, vaultId, toolNames, systemPrompt, prompt, startedAt });
  if (contextAssemblyReceipt) telemetry?.publishContextAssembly({ ...contextAssemblyReceipt });
}
