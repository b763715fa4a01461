import type { SpendingLimits } from "../../../../../shared/agent/spending.ts";
import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import type { PricedTokens } from "../../../../../shared/models/price-request.ts";
import type { ActorType } from "../../../database/context/execution-context-state.ts";
import { type BudgetConfig, DEFAULT_RUN_BUDGET, type RunConsumption } from "../budgets/budget-config.ts";
import type { BudgetStopReason } from "../budgets/check-budget-limits.ts";
import { estimateModelCost } from "../budgets/cost-calculator.ts";
import { dailySpendTracker } from "../budgets/daily-spend-tracker.ts";
import { getLargestPrompt } from "../budgets/largest-prompt.ts";
import { ModelCallError } from "../errors/model-call-error.ts";
import type { UsageTracker } from "./usage-tracker.ts";

export interface PlannedModelCall {
  readonly actor: { readonly type: ActorType; readonly id: string };
  readonly model: Pick<ModelInfo, "id" | "provider" | "local" | "contextWindow" | "inputCost" | "outputCost">;
  /** What the call will probably need. Its prompt is all that the model gets to read, by `estimateTokens`. */
  readonly expectedUsage: PricedTokens;
}

export interface Allowance {
  readonly budget: Pick<BudgetConfig, "maxCostUsd" | "dailyMaxUsd">;
  readonly run: Pick<RunConsumption, "accumulatedCost">;
}

export interface AdmittedModelCall {
  readonly stopReason?: undefined;
  /**
   * Once the call has ended, in whatever way. Only one that the provider refused has no usage: what was cut off is paid
   * for, too, and has an estimate. Gives the cost in US dollars.
   */
  settle(usage?: PricedTokens): Promise<number>;
}

/** Money for all the calls of one work. */
export interface SetAside extends Pick<ModelExpenses, "getRunBudget"> {
  begin(call: PlannedModelCall): AdmittedModelCall;
  /** Gives back what is left. */
  release(): void;
}

export type ModelCallAdmission = AdmittedModelCall | { readonly stopReason: BudgetStopReason };

/**
 * Every paid call of a model goes through here, be it a step of a run, a title or a summary: it begins only when there is
 * money left for it, and what it has cost counts for the day and for whoever made it. It is also the one place where
 * models on this computer are kept from what they would cut without a word.
 */
export class ModelExpenses {
  readonly #usage: Pick<UsageTracker, "recordUsage">;
  readonly #dailySpend: typeof dailySpendTracker;
  readonly #readLimits: () => Partial<SpendingLimits>;

  constructor(
    usage: Pick<UsageTracker, "recordUsage">,
    dailySpend = dailySpendTracker,
    readLimits: () => Partial<SpendingLimits> = () => ({}),
  ) {
    this.#usage = usage;
    this.#dailySpend = dailySpend;
    this.#readLimits = readLimits;
  }

  /** What an answer that begins now may use up. Models that cost nothing go on when all money is spent. */
  getRunBudget(model?: Pick<ModelInfo, "inputCost" | "outputCost">): BudgetConfig {
    const isFree = model?.inputCost === 0 && model.outputCost === 0;
    return { ...DEFAULT_RUN_BUDGET, ...(!isFree && this.#readLimits()) };
  }

  /** Throws a `ModelCallError` where a model on this computer can't take the prompt. */
  begin(call: PlannedModelCall, { budget, run }: Allowance): ModelCallAdmission {
    refuseOversizedPrompt(call);
    const expectedUsd = estimateModelCost(call.model, call.expectedUsage);
    if (budget.maxCostUsd !== null && run.accumulatedCost + expectedUsd > budget.maxCostUsd) {
      return { stopReason: "max_cost_reached" };
    }
    const release = this.#dailySpend.reserve(expectedUsd, budget.dailyMaxUsd);
    if (!release) return { stopReason: "daily_max_cost_reached" };
    return {
      settle: async (usage) => {
        release();
        return usage ? this.#record(call, usage) : 0;
      },
    };
  }

  /**
   * For a work of several calls that is worth nothing in part: they are paid from this, and no limit ends them any more.
   * Undefined where the day has less money left.
   */
  setAside(expectedUsd: number, { dailyMaxUsd }: Pick<BudgetConfig, "dailyMaxUsd">): SetAside | undefined {
    const release = this.#dailySpend.reserve(expectedUsd, dailyMaxUsd);
    if (!release) return undefined;
    return {
      getRunBudget: (model) => this.getRunBudget(model),
      begin: (call) => ({
        settle: async (usage) => {
          if (!usage) return 0;
          release(estimateModelCost(call.model, usage));
          return this.#record(call, usage);
        },
      }),
      release,
    };
  }

  async #record({ actor, model }: PlannedModelCall, usage: PricedTokens): Promise<number> {
    const costUsd = estimateModelCost(model, usage);
    this.#dailySpend.recordDailyUsdSpend(costUsd);
    await this.#usage.recordUsage({
      actorType: actor.type,
      actorId: actor.id,
      provider: model.provider,
      model: model.id,
      inputTokens: usage.promptTokens,
      outputTokens: usage.completionTokens,
      estimatedCostMicros: Math.round(costUsd * 1e6),
    });
    return costUsd;
  }
}

/** Services on the internet refuse by themselves, and charge nothing for it. */
function refuseOversizedPrompt({ model, expectedUsage: { promptTokens } }: PlannedModelCall): void {
  if (!model.local || promptTokens <= getLargestPrompt(model)) return;
  const said = `About ${promptTokens} tokens don't fit into a context of ${model.contextWindow}`;
  throw new ModelCallError("too-long", { providerId: model.provider, modelId: model.id }, { said });
}
