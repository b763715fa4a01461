/*
 * Puts into words how it stands with a background job: a badge, a summary, why it doesn't go on
 * and what the user can do. describeJob settles a running job at once. For another, explainPause
 * combines the stored pause reason with the trouble that the coverage reports into a label, a
 * reason and a remedy.
 */
import { type LucideIcon, Network, ScanSearch, Sparkles } from "lucide-react";
import type { EmbeddingCoverage } from "../../../../main/services/embeddings/embedding-channel-config.ts";
import { formatShare } from "../../formats/numbers.ts";
import { formatClock } from "../../formats/times.ts";
import { explainTrouble } from "../../meaning/explain-trouble.ts";
import type { Tone } from "../../primitives/badge.tsx";
import { type Job, shareDone } from "./job.ts";

/** What the user can do so that a job goes on. */
export type JobRemedy = "choose-model" | "unlock" | "resume";

export interface JobDescription {
  readonly badge: readonly [label: string, tone: Tone];
  /** Why it doesn't go on. */
  readonly reason?: string;
  /**
   * Missing for a job that runs or only waits for its turn. JobIndicator calls for the user when
   * it is anything but “resume”.
   */
  readonly remedy?: JobRemedy;
  /** All of it in a few words. */
  readonly summary: string;
}

/**
 * Keyed by the type of augmentation, so a type added to Job doesn't compile until it has a name
 * and an icon here.
 */
export const JOB_KINDS: Readonly<
  Record<Job["augmentationType"], { readonly name: string; readonly icon: LucideIcon }>
> = {
  embedding: { name: "Search by meaning", icon: ScanSearch },
  entity_augmentation: { name: "People, places and things", icon: Sparkles },
  graph_projection: { name: "Connections", icon: Network },
};

/** How it stands with a job that has not ended. `coverage` tells what is in the way of the search by meaning. */
export function describeJob(
  job: Job,
  coverage: Pick<EmbeddingCoverage, "model" | "trouble"> | undefined,
): JobDescription {
  const share = shareDone(job);
  // Rounded down, so a share of 0.999 reads as 99% and a job doesn't seem finished too early. An
  // unknown share is left out.
  const progress = share === undefined ? "" : `, ${formatShare(Math.floor(share * 100) / 100)}`;
  // Checked first, so a pause reason still set on a running job has no effect.
  if (job.status === "running") {
    return { badge: ["Running", "info"], summary: `Being read${progress}` };
  }
  const pause = explainPause(job, coverage);
  if (!pause) return { badge: ["Waiting", "neutral"], summary: "Waits for its turn" };
  // Takes the label out, so that only the reason and the remedy are spread into the result.
  const { label, ...why } = pause;
  const summary = `${label}${progress}${why.reason ? `. ${why.reason}` : ""}`;
  return { ...why, badge: [label, why.remedy === "resume" ? "neutral" : "warning"], summary };
}

interface Pause {
  readonly label: string;
  readonly reason?: string;
  readonly remedy: JobRemedy;
}

/** Nothing for a job that only waits for its turn. */
function explainPause(
  { pauseReason, resumeAfter, augmentationType }: Job,
  coverage: Pick<EmbeddingCoverage, "model" | "trouble"> | undefined,
): Pause | undefined {
  const provider = coverage?.model?.provider;
  const tell = (trouble: NonNullable<EmbeddingCoverage["trouble"]>) =>
    explainTrouble(trouble, provider).reason;
  // The trouble concerns the search by meaning, so it isn't given as the reason for a job of
  // another kind.
  const known = augmentationType === "embedding" ? coverage?.trouble : undefined;
  switch (pauseReason) {
    case "user_pause":
      return { label: "Paused", remedy: "resume" };
    case "secure_storage_locked":
      return { label: "Needs you", reason: tell("keyring-locked"), remedy: "unlock" };
    // Only a refused key is told as such. Any other trouble, or none, is told as a missing key.
    case "credentials_expired":
      return {
        label: "Needs you",
        remedy: "choose-model",
        reason: tell(known === "key-refused" ? known : "key-missing"),
      };
    case "wait_for_quota": {
      // Only a time still ahead is told; one that has passed adds nothing.
      const next =
        resumeAfter && resumeAfter > Date.now() ? ` Tried again at ${formatClock(resumeAfter)}.` : "";
      // Without a known trouble the provider decides: Gemini gets the wording for limited texts,
      // any other or an unknown one that of a busy service.
      const trouble = known ?? (provider === "gemini" ? "texts-limited" : "service-busy");
      const reason = `${tell(trouble)}${next}`;
      // These two ask the user for another model, as in “Needs you, 75%. Your account with OpenAI
      // is used up.” The rest are told as waiting.
      return trouble === "model-unusable" || trouble === "quota-used-up"
        ? { label: "Needs you", reason, remedy: "choose-model" }
        : { label: "Waiting", reason, remedy: "resume" };
    }
    case null:
      return undefined;
  }
}
