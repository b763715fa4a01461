/*
 * Renders an importer's guide as a numbered list under a heading that suits the importer. The
 * steps serve as React keys, so their texts must differ within one guide.
 */
import type { Importer } from "./importers.ts";

/** For who has no export yet. */
export const ExportSteps = ({ importer }: { importer: Importer }) => (
  <section aria-labelledby="export-steps" className="rounded-xl bg-surface-1 p-5 dark:bg-surface-2">
    <h2 id="export-steps" className="font-semibold">
      {nameSteps(importer)}
    </h2>
    <ol className="mt-3.5 flex flex-col gap-3">
      {importer.guide.steps.map((step, index) => (
        <li key={step} className="flex items-start gap-3">
          <span
            aria-hidden
            className="flex size-5 shrink-0 items-center justify-center rounded-full bg-surface-3 text-xs font-medium text-text-secondary tabular-nums dark:bg-surface-4"
          >
            {index + 1}
          </span>
          <span className="max-w-prose text-text-secondary">{step}</span>
        </li>
      ))}
    </ol>
  </section>
);

/**
 * A guide without a main file gets the neutral heading. Otherwise isInUse decides between asking
 * where the file is and asking whether there is an export yet.
 */
function nameSteps({ guide: { mainFile } }: Importer): string {
  if (!mainFile) return "Good to know";
  return mainFile.isInUse ? "Where is it?" : "No export yet?";
}
