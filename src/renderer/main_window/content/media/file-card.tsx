/*
 * Draws a card with a file's icon, name and facts, and the buttons for what can be done with it.
 * The props decide what the first button does: onShow leaves the showing to the parent, otherwise
 * a reader for this kind opens in a lightbox, and failing that the first menu action runs. The
 * same actions fill the right-click menu, the ellipsis menu and the lightbox. A missing file keeps
 * its name and facts but loses the buttons.
 */
import {
  Ellipsis,
  File,
  FileImage,
  FileMusic,
  FileText,
  FileVideo,
  type LucideIcon,
  Mail,
} from "lucide-react";
import { type ComponentType, lazy, Suspense, useState } from "react";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import { Button } from "../../primitives/button.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu, type MenuGroups, RightClickMenu } from "../../primitives/menu.tsx";
import { Lightbox } from "./lightbox.tsx";
import { describeKind, type MediaFile, type MediaKind } from "./media-file.ts";

/** They show in a window of their own what lies at an address. */
export const READERS: Partial<Record<MediaKind, ComponentType<{ address: string }>>> = {
  pdf: lazy(() => import("../../pdf/pdf-viewer.tsx")),
  mail: lazy(() => import("../../reading/mail/mail-file.tsx")),
};

/**
 * This record has to cover every MediaKind, so a new kind doesn't compile until it has an icon.
 * The partial tables for readers and labels may leave it out.
 */
const ICONS: Readonly<Record<MediaKind, LucideIcon>> = {
  picture: FileImage,
  video: FileVideo,
  sound: FileMusic,
  pdf: FileText,
  mail: Mail,
  file: File,
};

/**
 * These name the button when onShow is given. The kind "file" has no label, so onShow should come
 * with the other kinds alone, as FileInPlace sees to.
 */
const SHOW_LABELS: Partial<Record<MediaKind, string>> = {
  picture: "Show",
  video: "Show",
  sound: "Listen",
  pdf: "Open",
  mail: "Open",
};

interface FileCardProps {
  readonly file: MediaFile;
  /**
   * Without it, the button for a reader is disabled and the lightbox stays closed.
   */
  readonly address?: string | undefined;
  readonly actions?: MenuGroups;
  /**
   * When left out, it follows isOutOfReach, so a file that can't be reached loses its buttons,
   * too.
   */
  readonly isMissing?: boolean;
  /** Nobody can tell now whether the vault has it. */
  readonly isOutOfReach?: boolean;
  /** Shows the file in the card's place. */
  readonly onShow?: (() => void) | undefined;
  /** Does the same for all other pictures and videos. */
  readonly onShowAlways?: (() => void) | undefined;
  /** Makes a source of the records that it holds. */
  readonly onImport?: (() => void) | undefined;
}

/** Names a file, and offers what can be done with it. */
export function FileCard({
  file,
  address,
  actions = [],
  isOutOfReach,
  isMissing = isOutOfReach,
  onShow,
  onShowAlways,
  onImport,
}: FileCardProps) {
  // Concerns the card's own lightbox alone. With onShow, the parent keeps track of what is open.
  const [isReading, setReading] = useState(false);
  const Icon = ICONS[file.kind];
  const Reader = READERS[file.kind];
  // The first action of the first group doubles as the “Open” button, so the order of the groups
  // and their items matters. With no actions, open is undefined, and both menus fall away.
  const [open] = actions[0] ?? [];
  // Falsy entries are dropped before the rest is joined, so a size of 0 or an unknown one leaves
  // no gap. Being out of reach is asked first, because it makes isMissing true by default and
  // would otherwise read as “not in the vault”.
  const facts = [
    describeKind(file),
    file.sizeBytes && formatBytes(file.sizeBytes),
    isOutOfReach ? "can’t be reached now" : isMissing && "not in the vault",
  ];
  return (
    <RightClickMenu groups={actions} disabled={isMissing || !open}>
      <div className="content-file">
        <Icon aria-hidden className="size-5 shrink-0 text-text-tertiary" />
        <div className="min-w-0 flex-[1_1_5rem]">
          <div className="truncate font-medium" title={file.name}>
            {file.name}
          </div>
          <div className="truncate text-xs text-text-tertiary">{facts.filter(Boolean).join(" · ")}</div>
        </div>
        {!isMissing && (
          <>
            {Reader && !onShow ? (
              <Button size="small" disabled={!address} onClick={() => setReading(true)}>
                Open
              </Button>
            ) : (
              <Button size="small" disabled={!onShow && !open} onClick={onShow ?? open?.onSelect}>
                {onShow ? SHOW_LABELS[file.kind] : "Open"}
              </Button>
            )}
            {onImport && (
              <Button size="small" onClick={onImport}>
                Import as a source of its own
              </Button>
            )}
            {onShowAlways && (
              <Button size="small" kind="quiet" onClick={onShowAlways}>
                Always show
              </Button>
            )}
            {open && (
              <Menu groups={actions}>
                <IconButton icon={Ellipsis} label={`More actions for ${file.name}`} />
              </Menu>
            )}
          </>
        )}
        {Reader && isReading && address && (
          <Lightbox name={file.name} actions={actions} onClose={() => setReading(false)}>
            <Suspense>
              <Reader address={address} />
            </Suspense>
          </Lightbox>
        )}
      </div>
    </RightClickMenu>
  );
}
