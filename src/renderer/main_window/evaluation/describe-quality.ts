import type { FidelityAnalysisResult } from "../../../../shared/fidelity/fidelity-analysis-result.ts";
import type { NativeCategoryResult } from "../../../../shared/fidelity/native-evaluation.ts";
import { gradeToTell } from "../../../../shared/fidelity/overall-grade.ts";
import { describeCaveats } from "./describe-caveats.ts";
import { describeGrade } from "./describe-grade.ts";
import { describeLosses, describePart } from "./describe-losses.ts";
import type { Finding } from "./finding.ts";

/** What was counted in the source, and how many of these are in the vault. */
interface Count {
  readonly name: string;
  readonly inSource: number;
  readonly inVault: number;
}

interface Quality {
  readonly verdict: Finding;
  readonly counts: readonly Count[];
  readonly losses: readonly string[];
  /** What no import takes from such a source. */
  readonly omissions: readonly string[];
}

/** Evaluators call some things as their formats do. */
const NAMES: Readonly<Record<string, string>> = {
  "Header Envelopes": "Senders and subjects",
  Roles: "Messages with a sender",
  URLs: "Web addresses",
  "Date Headers": "Dates",
  "Date Fields": "Dates",
  "Post Dates": "Dates",
  "Saved Dates": "Dates",
  Frontmatter: "Notes with properties",
  Wikilinks: "Links between notes",
  Embeds: "Embedded notes",
  Timestamps: "Times",
  Images: "Pictures in the text",
  Blocks: "Passages",
  "Logical Blocks": "Passages",
  Alarms: "Reminders",
  "Engagement Metadata": "Posts with likes",
  Recurrence: "Repeated events",
  Retweets: "Reposts",
};

/** How many passages lie below others tells nobody anything. */
const HIERARCHY = "Hierarchy";

/** How much of a source the vault shows. Nothing where that could not be found out. */
export function describeQuality(result: FidelityAnalysisResult, alreadyTold?: string): Quality | undefined {
  const grade = gradeToTell(result);
  const verdict = describeGrade(grade);
  if (!verdict) return undefined;
  const counts = (result.nativeEvaluation?.categoryResults ?? [])
    .flatMap(toCount)
    .filter(({ name }) => name.toLowerCase() !== alreadyTold);
  const caveats = result.nativeEvaluation?.caveats ?? [];
  const losses = [
    ...describeLosses(result.dimensions ?? {}),
    ...counts.flatMap(describeShortfall),
    ...describeCaveats(caveats),
  ];
  const isNearlyAll = grade === "A" && losses.length > 0;
  return {
    verdict: isNearlyAll ? { ...verdict, text: "Matches its source, but for a few things." } : verdict,
    counts,
    losses: [...new Set(losses)],
    omissions: caveats.filter(({ code }) => code.endsWith("_NOT_IMPORTED")).map(({ message }) => message),
  };
}

function toCount({ label, status, sourceCount, normalizedCount }: NativeCategoryResult): Count[] {
  if (status === "unsupported" || label === HIERARCHY || !sourceCount || normalizedCount === null) return [];
  const name = NAMES[label] ?? label.charAt(0) + label.slice(1).toLowerCase();
  // The vault may have more: what the source tells once can stand at several places.
  return [{ name, inSource: sourceCount, inVault: Math.min(sourceCount, normalizedCount) }];
}

const describeShortfall = ({ name, inSource, inVault }: Count): string[] =>
  inVault < inSource ? [describePart(name, inVault, inSource)] : [];
