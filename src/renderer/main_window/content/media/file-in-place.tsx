import { useQuery } from "@tanstack/react-query";
import { type ComponentType, type ReactNode, Suspense, useEffect, useState } from "react";
import { FILESYSTEM } from "../../../../../shared/datasources/sources/filesystem.ts";
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { decodeText } from "../../../../../shared/decode-text.ts";
import { runAction } from "../../bridge/run-action.ts";
import { menuOf } from "../../deeds/menu-of.ts";
import { draftStore, EMPTY_DRAFT } from "../../imports/import-draft.ts";
import type { MenuGroups } from "../../primitives/menu.tsx";
import { Problem } from "../../problems/problem.tsx";
import { useAccount } from "../../queries/account.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { goTo } from "../../routing/route.ts";
import { useContentScope } from "../content-scope.ts";
import { fileOutside } from "./any-file.ts";
import { FileCard, READERS } from "./file-card.tsx";
import { attempt } from "./file-deeds.ts";
import { Lightbox } from "./lightbox.tsx";
import { type MediaFile, type MediaKind, readMediaFile } from "./media-file.ts";
import type { ShownMediaProps } from "./media-frame.ts";
import { isShownAtOnce, type MediaRendering } from "./media-rule.ts";
import { Picture } from "./picture.tsx";
import { Sound, Video } from "./players.tsx";
import { offerShowAlways } from "./show-always.ts";
import "../content.css";

const SHOWN: Partial<Record<MediaKind, ComponentType<ShownMediaProps>>> = {
  picture: Picture,
  video: Video,
  sound: Sound,
};

/** So much of a text is shown; its own program shows the rest. */
const MOST_TEXT_BYTES = 1_000_000;
/** The main part hands out no more at once. */
const MOST_BYTES = 100 * 1024 ** 2;

export interface FileInPlaceProps {
  /** The block that stands for the file. */
  readonly blockId: number;
  readonly properties: Readonly<Record<string, unknown>>;
  /** It holds text that can be read as it is. */
  readonly isText: boolean;
  /** Which importer reads the records that it holds, such as those of a calendar. */
  readonly importerId?: string | undefined;
  /** A note shows it among its words. */
  readonly isInNote?: boolean;
}

/** A file that an import has left where it lies on this computer. It is read when somebody wants to see it. */
export function FileInPlace({ blockId, properties, isText, importerId, isInNote }: FileInPlaceProps) {
  const datasourceName = isInNote ? MARKDOWN.id : FILESYSTEM.id;
  const vaultId = useContentScope()?.vaultId ?? "";
  const file = { ...readMediaFile(properties), key: `${vaultId}/${blockId}` };
  const rendering = useAccount().settings.datasourceMediaRendering as MediaRendering | undefined;
  const { sizeBytes = 0 } = file;
  const isShort = isText && file.kind === "file" && sizeBytes <= MOST_TEXT_BYTES;
  const canShow =
    (file.kind !== "file" || isShort) && sizeBytes <= MOST_BYTES && properties.readable !== false;
  const isMedia = canShow && SHOWN[file.kind] !== undefined;
  /** Unless somebody has opened or closed it. */
  const isAtOnce = isShort || (isMedia && isShownAtOnce(rendering, datasourceName, file));
  const [isAskedFor, setAskedFor] = useState<boolean>();
  const isWanted = canShow && (isAskedFor ?? isAtOnce);
  const onImport =
    importerId === undefined
      ? undefined
      : () => void attempt("read", () => importByItself(importerId, vaultId, blockId));
  const place = fileOutside(file.name, () => findPath(vaultId, blockId));
  const actions = menuOf("file", { ...place, onImport });
  const card = (
    <FileCard
      file={file}
      actions={actions}
      onShow={canShow && !isShort ? () => setAskedFor(true) : undefined}
      onShowAlways={isMedia && !isAtOnce ? offerShowAlways(rendering, datasourceName, file) : undefined}
      onImport={onImport}
    />
  );
  if (!isWanted) return card;
  return (
    <Content
      blockId={blockId}
      vaultId={vaultId}
      file={file}
      isText={isShort}
      actions={actions}
      isPartOfNote={isInNote && isAskedFor === undefined}
      onClose={() => setAskedFor(false)}
    >
      {card}
    </Content>
  );
}

interface ContentProps {
  readonly blockId: number;
  readonly vaultId: string;
  readonly file: MediaFile;
  readonly isText: boolean;
  /** Nobody has asked for it by itself: its room is kept, and when it can't be read, no more is said than its name. */
  readonly isPartOfNote: boolean | undefined;
  readonly actions: MenuGroups;
  readonly onClose: () => void;
  /** Stands for the file as long as it can't be shown. */
  readonly children: ReactNode;
}

function Content({ blockId, vaultId, file, isText, isPartOfNote, actions, onClose, children }: ContentProps) {
  const {
    data: bytes,
    error,
    refetch,
  } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "file-in-place", blockId],
    queryFn: async () =>
      (
        await runAction<{ bytes: Uint8Array<ArrayBuffer> }>("block.resolveFile", {
          vaultId,
          blockId: `${blockId}`,
        })
      ).bytes,
    gcTime: 0,
    retry: false,
  });
  const address = useAddress(bytes, file.mimeType);
  if (error && isPartOfNote) return children;
  if (error) {
    return (
      <>
        {children}
        <Problem
          what="The file could not be read. It may have been moved or deleted."
          error={error}
          onRetry={refetch}
        />
      </>
    );
  }
  const Shown = SHOWN[file.kind];
  if (!bytes || !address) return isPartOfNote && Shown ? <Shown file={file} actions={actions} /> : children;
  if (isText) {
    return (
      <>
        {children}
        <pre className="mt-5 font-sans text-base whitespace-pre-wrap break-words">{decodeText(bytes)}</pre>
      </>
    );
  }
  const Reader = READERS[file.kind];
  if (Reader) {
    return (
      <>
        {children}
        <Lightbox name={file.name} actions={actions} onClose={onClose}>
          <Suspense>
            <Reader address={address} />
          </Suspense>
        </Lightbox>
      </>
    );
  }
  if (!Shown) return children;
  return <Shown file={file} address={address} actions={actions} onUnreadable={onClose} />;
}

/** Under which the page finds the bytes as long as they are shown. */
function useAddress(bytes: Uint8Array<ArrayBuffer> | undefined, type: string): string | undefined {
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    if (!bytes) return;
    const made = URL.createObjectURL(new Blob([bytes], { type }));
    setAddress(made);
    return () => URL.revokeObjectURL(made);
  }, [bytes, type]);
  return address;
}

async function findPath(vaultId: string, blockId: number): Promise<string> {
  const request = { vaultId, blockId: `${blockId}` };
  return (await runAction<{ absolutePath: string }>("block.resolveFilePath", request)).absolutePath;
}

/** Opens the form of the importer, with the file in it. */
async function importByItself(kind: string, vaultId: string, blockId: number): Promise<void> {
  draftStore.set({ ...EMPTY_DRAFT, paths: [await findPath(vaultId, blockId)] });
  goTo("/imports/new", { kind });
}
