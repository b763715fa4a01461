import type { PluginContext } from "../../framework/plugin-context.ts";
import type { VcfDiagnostic, VcfWarning } from "./parser/vcf-records.ts";

export type VcfWarningCode =
  VcfDiagnostic["code"] | VcfWarning["code"] | "VCF_DUPLICATE_UID" | "VCF_RESOURCE_SKIPPED_SIZE_LIMIT";

const MAX_SAMPLES = 5;

const WARNING_MESSAGES: Readonly<Record<VcfWarningCode, string>> = {
  VCF_MISSING_FN_FALLBACK_USED: "Some contacts have no name and are called by another detail",
  VCF_UNRECOGNIZED_VERSION: "Some cards don’t say their version, or an unknown one",
  VCF_MALFORMED_LINE_RECOVERED: "Some lines are no part of a contact card and were left out",
  VCF_DECODE_FAILED: "Some texts or pictures could not be decoded",
  VCF_DUPLICATE_UID: "Some contacts have the same identifier; all were kept",
  VCF_RESOURCE_SKIPPED_SIZE_LIMIT: "Some pictures are too large and were left out",
};

/** Counts what was wrong with the cards, so that thousands of them make one line each. */
export class WarningSummary {
  readonly #found = new Map<VcfWarningCode, { count: number; lostPictures: number; samples: Set<string> }>();

  track(code: VcfWarningCode, sample?: string): void {
    const entry = this.#found.get(code) ?? { count: 0, lostPictures: 0, samples: new Set() };
    this.#found.set(code, entry);
    entry.count += 1;
    if (sample !== undefined && entry.samples.size < MAX_SAMPLES) entry.samples.add(sample);
  }

  /** The vault lacks this picture. */
  trackPhoto(code: VcfWarningCode, sample: string): void {
    this.track(code, sample);
    this.#found.get(code)!.lostPictures += 1;
  }

  get counts(): Record<string, number> {
    return Object.fromEntries([...this.#found].map(([code, { count }]) => [code, count]));
  }

  emit({ pushWarning }: Pick<PluginContext, "pushWarning">): void {
    for (const [code, { count, lostPictures, samples }] of this.#found) {
      pushWarning({
        code,
        message: `${WARNING_MESSAGES[code]} (${count})`,
        details: { count, samples: [...samples] },
        ...(lostPictures > 0 && { leftOut: { files: lostPictures } }),
      });
    }
  }
}
