import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { ReceiptStore } from "../../../../receipts/receipt-store.ts";
import { toStandaloneInvocationRow } from "../../../../receipts/to-standalone-invocation-row.ts";
import type { StepToolResult } from "../../../memory/journal/agent-step.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.receipts");

/**
 * Has the history tell of a change although its run goes on: that can wait a day for its user. At its end, the run takes
 * the receipt over.
 */
export async function keepChange(
  { toolName, invocationReceipt: receipt }: StepToolResult,
  catalog: Pick<ToolCatalogIndex, "getByProviderName">,
  receiptStore: Pick<ReceiptStore, "saveStandaloneInvocation"> | undefined,
): Promise<void> {
  const onlyReads = catalog.getByProviderName(toolName)?.sideEffectClass === "read";
  if (!receiptStore || !receipt || onlyReads || receipt.gate || receipt.errorType) return;
  try {
    await receiptStore.saveStandaloneInvocation(toStandaloneInvocationRow(receipt, receipt.runExecutionId));
  } catch (error) {
    const { actionId } = receipt;
    logger.warn("A change is not in the history yet", { actionId, error: messageOf(error) });
  }
}
