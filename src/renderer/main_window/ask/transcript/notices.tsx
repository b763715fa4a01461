import { Info } from "lucide-react";
import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";

/** For what is only told in words for developers. */
const TEXTS: Readonly<Record<string, string>> = {
  "Context degraded": "The assistant could not read all that belongs to this. The answer may be incomplete.",
  "Tool search fallback": "The assistant could not look through all that it can do.",
};

/** What the person should know of how an answer came about. */
export const Notices = ({ artifacts }: { readonly artifacts: readonly ThreadArtifact[] }) =>
  artifacts
    .filter(({ kind }) => kind === "warning")
    .map(({ id, title, summary }) => (
      <p key={id} className="flex items-start gap-2 text-text-tertiary">
        <Info aria-hidden className="mt-0.5 size-4 shrink-0" />
        {TEXTS[title] ?? summary ?? title}
      </p>
    ));
