/*
 * Shows what is attached to a message as a row of chips that can be removed one by one. A refusal
 * takes the place of the description, turns the chip into a warning and replaces a picture by the
 * warning sign. Thumbnails are read from the kept files by id and shown through object URLs, which
 * have to be given back.
 */
import { Album, File, FileText, Image, type LucideIcon, TriangleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import { countOf } from "../../formats/numbers.ts";
import { cx } from "../../primitives/cx.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { type Attachment, isPicture } from "./attachment.ts";
import { readFile } from "./kept-files.ts";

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
      {attachment.kind === "file" && isPicture(attachment) && !refusal ? (
        <Thumbnail id={attachment.id} />
      ) : (
        <Icon aria-hidden className="size-4 shrink-0 opacity-75" />
      )}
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

function Thumbnail({ id }: { readonly id: string }) {
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    // Both belong to this one run of the effect, so that its cleanup gives back just the URL that
    // this run made.
    let shown: string | undefined;
    let isOver = false;
    void readFile(id).then((file) => {
      // The file may arrive after the chip has gone. A URL made then would never be revoked and
      // would hold on to the file.
      if (!file || isOver) return;
      shown = URL.createObjectURL(file);
      setAddress(shown);
    });
    return () => {
      isOver = true;
      if (shown) URL.revokeObjectURL(shown);
    };
  }, [id]);
  return <img src={address} alt="" className="-ml-1 size-8 shrink-0 rounded object-cover" />;
}

function iconOf(attachment: Attachment): LucideIcon {
  if (attachment.kind === "collection") return Album;
  if (attachment.kind === "entry") return FileText;
  // Only files are left here, and only they have the `type` that tells a picture.
  return isPicture(attachment) ? Image : File;
}

/** "PDF · 1.2 MB", "Note", "Collection · 12 entries". */
function describe(attachment: Attachment): string {
  if (attachment.kind === "entry") return capitalise(attachment.what);
  if (attachment.kind === "collection") {
    return `Collection · ${countOf(attachment.count, "entry", "entries")}`;
  }
  // The ending may have one to five characters: "scan.final.pdf" gives "pdf", while
  // "notes.markdown" has eight and gives none. Without a match `exec` returns null, hence the
  // empty array.
  const [, extension] = /\.([^.\s]{1,5})$/.exec(attachment.name) ?? [];
  // A picture named "photo" is thus a "Picture", and "notes.markdown" a "File".
  const kind = extension?.toUpperCase() ?? (isPicture(attachment) ? "Picture" : "File");
  return `${kind} · ${formatBytes(attachment.size)}`;
}

const capitalise = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);
