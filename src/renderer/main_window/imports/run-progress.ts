import { SERVICE_WAITS } from "../../../../shared/imports/service-waits.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import type { ImportRun } from "./import-run.ts";

interface Stage {
  /** Where the stage begins and ends within the whole import, in per cent. */
  readonly from: number;
  readonly to: number;
  readonly words: string;
}

const STAGES: Readonly<Record<string, Stage>> = {
  unpacking: { from: 0, to: 2, words: "Unpacking the export" },
  extraction: { from: 0, to: 2, words: "Opening the export" },
  transformation: { from: 2, to: 45, words: "Reading the export" },
  "duplicate-resolution": { from: 45, to: 47, words: "Comparing" },
  diff: { from: 47, to: 50, words: "Comparing" },
  hierarchy: { from: 50, to: 52, words: "Putting in order" },
  parsing: { from: 52, to: 62, words: "Going through the entries" },
  "writing-database": { from: 62, to: 62, words: "Saving" },
  persistence: { from: 62, to: 92, words: "Saving" },
  cleanup: { from: 92, to: 99, words: "Finishing" },
};

/** How much of the whole import is done when this much of a stage is. */
export function overallProgress(stage: string, percent: number): number {
  const { from, to } = STAGES[stage] ?? { from: 0, to: 0 };
  return from + ((to - from) * Math.min(100, Math.max(0, percent))) / 100;
}

/** "Saving, 1,500 of 2,076", or what the import waits for. */
export function describeProgress(run: ImportRun): string {
  if (run.isStopping) return "Stopping…";
  if (run.isAsleep) return "Paused while the computer sleeps";
  if (run.queuePosition === 1) return "Next in line";
  if (run.queuePosition) return `Waiting, number ${run.queuePosition} in line`;
  if (run.waitsForVault) return "Waiting until the vault is free";
  const serviceWait = Object.values(SERVICE_WAITS).find((wait) => wait === run.message);
  if (serviceWait) return serviceWait;
  const words = STAGES[run.stage ?? ""]?.words;
  if (run.state === "waiting" || !words) return "Starting";
  const count = readCount(run.message);
  return count ? `${words}, ${count}` : words;
}

/** The main part counts in its messages: "Written 1500/2076 blocks", "Processed 2/24 PDF file(s)". */
function readCount(message = ""): string | undefined {
  const [, done, total, files] = /(\d+)\/(\d+)( (?:PDF )?files?\b)?/.exec(message) ?? [];
  if (total) {
    return `${formatCount(Number(done))} of ${files ? countOf(Number(total), "file") : formatCount(Number(total))}`;
  }
  const [, count, things] = /^(?:Processed|Parsed|Loaded) ([1-9]\d*) ([a-z]+)$/.exec(message) ?? [];
  return count && `${formatCount(Number(count))} ${things}`;
}
