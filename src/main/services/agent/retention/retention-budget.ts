/** For how many days the events of agents are kept, by what they tell. */
export interface RetentionBudget {
  /** Beginnings, ends and contexts of runs. */
  readonly lifecycleDays: number;
  /** Single steps, calls of models and of tools. */
  readonly granularDays: number;
  /** What judges said of runs. */
  readonly evalDays: number;
}

export const LIFECYCLE_DAYS_KEY = "observability.retention.agent.lifecycleDays";
export const GRANULAR_DAYS_KEY = "observability.retention.agent.granularDays";
export const EVAL_DAYS_KEY = "observability.retention.agent.evalDays";

export const DEFAULT_RETENTION_BUDGET: RetentionBudget = {
  lifecycleDays: 90,
  granularDays: 30,
  evalDays: 180,
};

/** The environment wins over settings. What is no whole number of days counts as not given. */
export function resolveRetentionBudget(settings: Readonly<Record<string, unknown>> = {}): RetentionBudget {
  const { env } = process;
  const { lifecycleDays, granularDays, evalDays } = DEFAULT_RETENTION_BUDGET;
  const resolve = (fromEnvironment: unknown, key: string, usual: number) =>
    toDays(fromEnvironment) ?? toDays(settings[key]) ?? usual;
  return {
    lifecycleDays: resolve(
      env.KESTRUNE_OBSERVABILITY_RETENTION_LIFECYCLE_DAYS,
      LIFECYCLE_DAYS_KEY,
      lifecycleDays,
    ),
    granularDays: resolve(
      env.KESTRUNE_OBSERVABILITY_RETENTION_GRANULAR_DAYS,
      GRANULAR_DAYS_KEY,
      granularDays,
    ),
    evalDays: resolve(env.KESTRUNE_OBSERVABILITY_RETENTION_EVAL_DAYS, EVAL_DAYS_KEY, evalDays),
  };
}

function toDays(value: unknown): number | undefined {
  const given = typeof value === "string" ? Number.parseInt(value, 10) : value;
  const days = typeof given === "number" && Number.isFinite(given) ? Math.trunc(given) : 0;
  return days >= 1 ? days : undefined;
}
