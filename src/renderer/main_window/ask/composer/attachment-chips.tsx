import { Album, File, FileText, Image, type LucideIcon, TriangleAlert, X } from "lucide-react";
import { countOf, formatBytes } from "../../formats/numbers.ts";
import { cx } from "../../primitives/cx.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { type Attachment, isPicture } from "./attachment.ts";

interface AttachmentChipsProps {
  readonly attachments: readonly Attachment[];
  /** Why the model can't have some of them, by their ids. */
  readonly untaken: ReadonlyMap<string, string>;
  readonly onRemove: (attachment: Attachment) => void;
}

/** What goes with the message. */
export const AttachmentChips = ({ attachments, untaken, onRemove }: AttachmentChipsProps) => (
  <ul aria-label="Attached" className="flex flex-wrap gap-1.5 px-3 pt-3">
    {attachments.map((attachment) => (
      <Chip
        key={attachment.id}
        attachment={attachment}
        refusal={untaken.get(attachment.id)}
        onRemove={() => onRemove(attachment)}
      />
    ))}
  </ul>
);

interface ChipProps {
  readonly attachment: Attachment;
  readonly refusal: string | undefined;
  readonly onRemove: () => void;
}

function Chip({ attachment, refusal, onRemove }: ChipProps) {
  const Icon = refusal ? TriangleAlert : iconOf(attachment);
  return (
    <li
      className={cx(
        "flex max-w-full min-w-0 items-center gap-2 rounded-lg border py-1 pr-1 pl-2.5",
        refusal
          ? "border-transparent bg-warning text-warning-foreground"
          : "border-border-default bg-surface-1 dark:bg-surface-2",
      )}
    >
      <Icon aria-hidden className="size-4 shrink-0 opacity-75" />
      <span className="min-w-0">
        <span className="block max-w-56 truncate font-medium">{attachment.name}</span>
        <span className={cx("block text-xs", !refusal && "text-text-tertiary")}>
          {refusal ?? describe(attachment)}
        </span>
      </span>
      <IconButton icon={X} label={`Remove ${attachment.name}`} onClick={onRemove} />
    </li>
  );
}

function iconOf(attachment: Attachment): LucideIcon {
  if (attachment.kind === "collection") return Album;
  if (attachment.kind === "entry") return FileText;
  return isPicture(attachment) ? Image : File;
}

/** "PDF · 1.2 MB", "Note", "Collection · 12 entries". */
function describe(attachment: Attachment): string {
  if (attachment.kind === "entry") return capitalise(attachment.what);
  if (attachment.kind === "collection") {
    return `Collection · ${countOf(attachment.count, "entry", "entries")}`;
  }
  const [, extension] = /\.([^.\s]{1,5})$/.exec(attachment.name) ?? [];
  const kind = extension?.toUpperCase() ?? (isPicture(attachment) ? "Picture" : "File");
  return `${kind} · ${formatBytes(attachment.size)}`;
}

const capitalise = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);
