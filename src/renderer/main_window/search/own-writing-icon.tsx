/*
 * Draws the icon for a kind of own writing, hidden from screen readers, at a fixed size that
 * doesn't shrink.
 */
import { FolderKanban, MessagesSquare } from "lucide-react";
import { cx } from "../primitives/cx.ts";
import type { OwnWriting } from "./own-writing.ts";

const ICONS = { document: FolderKanban, conversation: MessagesSquare };

export function OwnWritingIcon({ kind, className }: Pick<OwnWriting, "kind"> & { className?: string }) {
  const Icon = ICONS[kind];
  return <Icon aria-hidden className={cx("size-4 shrink-0", className)} />;
}
