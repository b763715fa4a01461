import type { AppStateSnapshot } from "../../../../../../shared/agent/app-state-snapshot.ts";
import type { ModelInfo } from "../../../../../../shared/models/model-info.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import type { ProviderModel } from "../../../local-models/language-model.ts";
import type { RunReceiptConfig, RunReceiptResult } from "../../../receipts/build-run-receipt.ts";
import type { ReceiptStore } from "../../../receipts/receipt-store.ts";
import type { BudgetConfig } from "../../budgets/budget-config.ts";
import type { KestruneBusIntegration } from "../../events/kestrune-bus-integration.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import type { ModelExpenses } from "../../usage/model-expenses.ts";
import type { RunFloor } from "../jobs/job-manager.ts";
import type { RunJournalStep } from "./run-result.ts";
import type { TurnInterceptor } from "./turn-interceptor.ts";

/** Undoes what a run that failed has done, as far as its actions say how. */
export interface CompensationRunner {
  compensate(
    steps: readonly RunJournalStep[],
    context: ExecutionContext,
  ): Promise<NonNullable<RunReceiptResult["compensation"]>>;
}

/** What one run works with. It stays the same until its end. */
export interface RunConfig extends RunReceiptConfig {
  readonly vaultId: string;
  readonly threadId: string;
  readonly model: ProviderModel;
  /** Absent for a model that nobody has described: its calls count as free. */
  readonly modelInfo?: ModelInfo | undefined;
  /** The same model behind its provider's newer interface, where searching for tools needs that. */
  readonly toolSearchResponsesModel?: ProviderModel | undefined;
  readonly baseSystemPrompt: string;
  /** In the user's own words, without the files that they have attached. */
  readonly question?: string | undefined;
  /** The last number that a source has had in the conversation before. Those of the run go on from it. */
  readonly lastSourceNumber?: number | undefined;
  readonly budgetConfig: BudgetConfig;
  /** Which of its tools the model sees is planned anew for each step. */
  readonly tools: RunTools;
  /** How many tokens the model takes in at most. */
  readonly inputBudget: number;
  /** The same with its answer. */
  readonly contextWindow: number;
  readonly expenses: ModelExpenses;
  /** What the user has before them now. */
  readonly readAppState?: (() => AppStateSnapshot | undefined) | undefined;
  /** Absent where nobody follows the run: the model is then called without streaming. */
  readonly telemetry?: KestruneBusIntegration | undefined;
  readonly turnInterceptors?: readonly TurnInterceptor[] | undefined;
  readonly scopeParams?: ScopeParams | undefined;
  readonly abortSignal?: AbortSignal | undefined;
  /** Absent where nobody else waits for the model. */
  readonly floor?: RunFloor | undefined;
  /** Who acts. Nothing is undone without it. */
  readonly executionContext?: ExecutionContext | undefined;
  readonly compensationRunner?: CompensationRunner | undefined;
  readonly receiptStore?: Pick<ReceiptStore, "save" | "saveStandaloneInvocation"> | undefined;
}
