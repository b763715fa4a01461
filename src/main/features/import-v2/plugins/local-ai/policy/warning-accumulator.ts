import type { LocalAiSensitiveCategory } from "./sensitive-names.ts";
import {
  LOCAL_AI_DIAGNOSTIC_SAMPLES_PER_CODE,
  LocalAiSkipDiagnosticsAccumulator,
} from "./skip-diagnostics.ts";

/** In the order in which they are told. */
const WARNING_CATEGORIES = [
  "permission-read-failure",
  "symlink-policy",
  "out-of-root",
  "unsupported-family",
  "malformed-file",
  "sensitive-field-skipped",
] as const;
export type LocalAiWarningCategory = (typeof WARNING_CATEGORIES)[number];
type PathCategory = Exclude<LocalAiWarningCategory, "sensitive-field-skipped">;

export interface LocalAiWarningSummary {
  readonly total: number;
  readonly byCategory: readonly { readonly category: LocalAiWarningCategory; readonly count: number }[];
  readonly samples: readonly { readonly category: PathCategory; readonly relativePath: string }[];
}

/** Sums up what a person should know of an import, however much of it there is. */
export class LocalAiWarningAccumulator {
  readonly #paths: LocalAiSkipDiagnosticsAccumulator<{
    readonly code: PathCategory;
    readonly relativePath: string;
  }>;
  readonly #sensitive = new Map<LocalAiSensitiveCategory, number>();

  constructor(sampleCapPerCode = LOCAL_AI_DIAGNOSTIC_SAMPLES_PER_CODE) {
    this.#paths = new LocalAiSkipDiagnosticsAccumulator(sampleCapPerCode);
  }

  recordPath(category: PathCategory, relativePath: string): void {
    this.#paths.append([{ code: category, relativePath }]);
  }

  recordSensitive(category: LocalAiSensitiveCategory, count: number): void {
    if (count > 0) this.#sensitive.set(category, (this.#sensitive.get(category) ?? 0) + count);
  }

  snapshot(): LocalAiWarningSummary {
    const { samples, summary } = this.#paths.snapshot();
    const sensitive = [...this.#sensitive.values()].reduce((sum, count) => sum + count, 0);
    const counts: Readonly<Record<string, number>> = {
      ...summary.byCode,
      "sensitive-field-skipped": sensitive,
    };
    const byCategory = WARNING_CATEGORIES.flatMap((category) => {
      const count = counts[category];
      return count ? [{ category, count }] : [];
    });
    return {
      total: byCategory.reduce((sum, { count }) => sum + count, 0),
      byCategory,
      samples: samples.map(({ code: category, relativePath }) => ({ category, relativePath })),
    };
  }
}
