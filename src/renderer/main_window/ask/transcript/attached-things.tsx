/*
 * Lists what was attached to a question as buttons, with sentences below for what the model didn't
 * get in full. Everything is read from the attachments themselves, and no state is held here.
 * Opening is left to openAttached, while the menu gets the attachment by way of toFile.
 */
import { BookOpenText, FileImage, FileText, type LucideIcon } from "lucide-react";
import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import { menuOf } from "../../deeds/menu-of.ts";
import { RightClickMenu } from "../../primitives/menu.tsx";
import { openAttached, toFile } from "./open-attached.ts";

/** What went with a question. Each opens. */
export const AttachedThings = ({ attachments }: { readonly attachments: readonly MessageAttachment[] }) => (
  <div className="mt-2 whitespace-normal">
    <ul aria-label="Attached" className="flex flex-wrap gap-1.5">
      {attachments.map((attachment, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: what was attached never changes
        <li key={index} className="max-w-full">
          <AttachedThing attachment={attachment} />
        </li>
      ))}
    </ul>
    {attachments.some(({ isTooMuch }) => isTooMuch) && (
      <p className="mt-2 text-sm text-text-secondary">
        Not read: that was too much at once for this model. Import it, then ask about it.
      </p>
    )}
    {[...new Set(attachments.flatMap(describePart))].map((sentence) => (
      <p key={sentence} className="mt-2 text-sm text-text-secondary">
        {sentence}
      </p>
    ))}
  </div>
);

/** What is to be known of something that was too long. */
function describePart({ name, kind, canBeReadOn }: MessageAttachment): string[] {
  // Three cases: undefined says nothing about a cut, true means the rest can still be fetched,
  // false means it can't. A plain test for falsy would tell people of a cut where none is known.
  // Equal sentences are merged by the caller, which also keeps its keys unique.
  if (canBeReadOn === undefined) return [];
  if (canBeReadOn) return [`Of “${name}”, only the beginning was sent along. The assistant can read on.`];
  // A block gets no advice to import it; other kinds do.
  const remedy = kind === "block" ? "" : " Import it, then ask about it.";
  return [`Of “${name}”, only the beginning was read.${remedy}`];
}

/**
 * Without a grantId the menu is disabled, but a click still goes to openAttached. The size is
 * compared with undefined, so a file of 0 bytes shows its size as well.
 */
function AttachedThing({ attachment }: { readonly attachment: MessageAttachment }) {
  const { name, sizeBytes } = attachment;
  const Icon = iconOf(attachment);
  return (
    <RightClickMenu groups={menuOf("file", toFile(attachment))} disabled={!attachment.grantId}>
      <button
        type="button"
        title={name}
        onClick={() => void openAttached(attachment)}
        className="flex h-7 max-w-64 items-center gap-1.5 rounded-md border border-border-default px-2 text-sm text-text-secondary transition-colors hover:bg-surface-3 hover:text-text-primary"
      >
        <Icon aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
        <span dir="auto" className="truncate">
          {name}
        </span>
        {sizeBytes !== undefined && (
          <span className="shrink-0 text-xs text-text-tertiary">{formatBytes(sizeBytes)}</span>
        )}
      </button>
    </RightClickMenu>
  );
}

/**
 * Needs only the kind, so it also serves callers that have no whole attachment. Any kind besides
 * image and block gets the plain file icon.
 */
export const iconOf = ({ kind }: Pick<MessageAttachment, "kind">): LucideIcon =>
  kind === "image" ? FileImage : kind === "block" ? BookOpenText : FileText;
