import { hrefTo } from "../../routing/route.ts";

interface KeptCopyNoteProps {
  /** What is about to be deleted: "it". */
  readonly it: string;
  readonly onLeave: () => void;
}

/** What a person has kept stays until they delete it there. */
export const KeptCopyNote = ({ it, onLeave }: KeptCopyNoteProps) => (
  <p className="mt-2">
    A kept copy of your conversations still holds {it}.{" "}
    <a
      href={hrefTo("/settings/assistant")}
      onClick={onLeave}
      className="text-text-link underline underline-offset-2"
    >
      Kept copies
    </a>
  </p>
);
