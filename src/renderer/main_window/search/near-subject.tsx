import { Blend, X } from "lucide-react";
import { IconButton } from "../primitives/icon-button.tsx";

interface NearSubjectProps {
  /** How it begins; missing until that is known. */
  readonly subject: string | undefined;
  readonly onLeave: () => void;
}

/** Says to what something similar is looked for. */
export const NearSubject = ({ subject, onLeave }: NearSubjectProps) => (
  <div className="mx-3 mt-1 mb-1 flex items-center gap-2 rounded-md bg-surface-2 py-1 pr-1 pl-3">
    <Blend aria-hidden className="size-4 shrink-0 text-text-tertiary" />
    <p className="min-w-0 flex-1 truncate text-text-secondary">
      Similar to{" "}
      {subject === undefined ? "this entry" : subject ? <bdi>“{subject}”</bdi> : "an entry without words"}
    </p>
    <IconButton icon={X} label="Search for something else" onClick={onLeave} />
  </div>
);
