/*
 * Joins the usage records of the database, the shared daily spend and the user's settings into one
 * gate for paid model calls.
 */
import { SpendingLimitsSchema } from "../../../../../shared/agent/spending.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { dailySpendTracker } from "../budgets/daily-spend-tracker.ts";
import { ModelExpenses } from "./model-expenses.ts";
import { UsageTracker } from "./usage-tracker.ts";

/** The application's expenses, within the limits that its user has set. */
export function openExpenses(database: DatabaseAPI): ModelExpenses {
  const usage = new UsageTracker(database);
  // Without this, the day's limit would start from zero again after a restart.
  dailySpendTracker.resume(() => usage.getSpending().todayUsd);
  return new ModelExpenses(usage, dailySpendTracker, () => {
    // Read anew for each budget, so a changed setting counts from the next one on. Limits that
    // don't parse give an empty object, which leaves the default budget as it is.
    const limits = findService(ServiceTokens.SettingsService)?.getSettings("assistantSpendingLimits");
    return SpendingLimitsSchema.safeParse(limits).data ?? {};
  });
}
