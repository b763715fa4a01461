import { type ComponentType, useState } from "react";
import { useAccount } from "../../queries/account.ts";
import { fileActions } from "./file-actions.ts";
import { FileCard } from "./file-card.tsx";
import { type MediaFile, type MediaKind, readMediaFile } from "./media-file.ts";
import type { ShownMediaProps } from "./media-frame.ts";
import { isShownAtOnce, type MediaRendering } from "./media-rule.ts";
import { Picture } from "./picture.tsx";
import { Sound, Video } from "./players.tsx";
import { RemoteMedia } from "./remote-media.tsx";
import { showAlwaysActions } from "./show-always.ts";
import { useScopeDatastore, useStoredFile } from "./stored-file.ts";

const SHOWN: Partial<Record<MediaKind, ComponentType<ShownMediaProps>>> = {
  picture: Picture,
  video: Video,
  sound: Sound,
};

/** What the user has asked to see stays in sight when one scrolls away and back. */
const askedFor = new Set<string>();

/** A picture, sound, video or other file in a text. Nothing is ever loaded from the internet. */
export function Media({ attributes }: { attributes: Readonly<Record<string, unknown>> }) {
  const file = readMediaFile(attributes);
  if (file.storedUri) return <StoredMedia file={file} uri={file.storedUri} />;
  if (file.data) return <Picture file={file} address={file.data} actions={[]} />;
  return file.remoteUrl ? (
    <RemoteMedia file={file} url={file.remoteUrl} />
  ) : (
    <FileCard file={file} isMissing />
  );
}

function StoredMedia({ file, uri }: { file: MediaFile; uri: string }) {
  const rendering = useAccount().settings.datasourceMediaRendering as MediaRendering | undefined;
  const datasourceName = useScopeDatastore()?.datasourceName ?? "";
  const [isAskedFor, setAskedFor] = useState(() => askedFor.has(uri));
  const [isUnreadable, setUnreadable] = useState(false);
  const { data: stored, isError } = useStoredFile(uri);
  const isMissing = stored === null || isError;
  const actions = stored
    ? [fileActions(stored, file.name), showAlwaysActions(rendering, datasourceName, file)]
    : [];

  const Shown = isUnreadable ? undefined : SHOWN[file.kind];
  if (Shown && !isMissing && (isAskedFor || isShownAtOnce(rendering, datasourceName, file))) {
    return (
      <Shown
        file={file}
        address={stored?.address}
        actions={actions}
        onUnreadable={() => setUnreadable(true)}
      />
    );
  }
  const show = () => {
    askedFor.add(uri);
    setAskedFor(true);
  };
  return (
    <FileCard
      file={file}
      address={stored?.address}
      actions={actions}
      isMissing={isMissing}
      onShow={Shown && show}
    />
  );
}
