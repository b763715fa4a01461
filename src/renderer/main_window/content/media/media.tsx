/*
 * Decides how a file in a text appears. Attributes are read into a file first; one with a target
 * goes to `LinkedFile`, one with an internet address to `RemoteMedia`, and the rest to
 * `LocalMedia`, which looks the file up in the vault and picks between a viewer and a card.
 * Pressing the card's button swaps it for the viewer, and `askedFor` carries that choice over to
 * later mounts.
 */
import { type ComponentType, useState } from "react";
import { menuOf } from "../../deeds/menu-of.ts";
import { useAccount } from "../../queries/account.ts";
import { fileAt } from "./any-file.ts";
import { FileCard } from "./file-card.tsx";
import { LinkedFile } from "./linked-file.tsx";
import { type MediaFile, type MediaKind, readMediaFile } from "./media-file.ts";
import type { ShownMediaProps } from "./media-frame.ts";
import { isShownAtOnce, type MediaRendering } from "./media-rule.ts";
import { Picture } from "./picture.tsx";
import { Sound, Video } from "./players.tsx";
import { RemoteMedia } from "./remote-media.tsx";
import { offerShowAlways } from "./show-always.ts";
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
  // Tested before the address, so a file with a target is treated as linked even if it also has an
  // internet address.
  if (typeof attributes.target_uid === "string")
    return <LinkedFile file={file} uid={attributes.target_uid} />;
  return file.remoteUrl ? <RemoteMedia file={file} url={file.remoteUrl} /> : <LocalMedia file={file} />;
}

function LocalMedia({ file }: { file: MediaFile }) {
  const id = file.storedUri ?? file.data ?? "";
  const rendering = useAccount().settings.datasourceMediaRendering as MediaRendering | undefined;
  const datasourceName = useScopeDatastore()?.datasourceName ?? "";
  // "before" and "now" both show the file, but "now" alone moves the focus: a file that merely
  // scrolls back into sight must not take it.
  const [asked, setAsked] = useState(askedFor.has(id) ? "before" : "never");
  const [isUnreadable, setUnreadable] = useState(false);
  const { data: stored, isError } = useStoredFile(file.storedUri);
  // While the search runs `stored` is undefined, not null, so a file isn't called missing too
  // early. Embedded pictures have an id and start no search.
  const isMissing = id === "" || stored === null;
  const address = file.data ?? stored?.address;
  const actions = stored ? menuOf("file", fileAt(stored, file.name)) : [];

  // Kinds without a viewer, such as "pdf", end up undefined here too and get a card without a show
  // button.
  const Shown = isUnreadable || isMissing || isError ? undefined : SHOWN[file.kind];
  if (Shown && (asked !== "never" || isShownAtOnce(rendering, datasourceName, file))) {
    return (
      <Shown
        file={file}
        address={address}
        actions={actions}
        ref={asked === "now" ? takeFocus : undefined}
        onUnreadable={() => setUnreadable(true)}
      />
    );
  }
  const show = () => {
    askedFor.add(id);
    setAsked("now");
  };
  const showAlways = Shown && offerShowAlways(rendering, datasourceName, file);
  return (
    <FileCard
      file={file}
      address={address}
      actions={actions}
      isMissing={isMissing || isError}
      isOutOfReach={isError}
      onShow={Shown && show}
      onShowAlways={
        showAlways &&
        (() => {
          // Shows this file at once, without waiting for the saved setting to come back through
          // `useAccount`.
          showAlways();
          setAsked("now");
        })
      }
    />
  );
}

/** The button that was pressed is gone. */
const takeFocus = (element: HTMLElement | null) => element?.focus({ preventScroll: true });
