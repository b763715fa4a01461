import { type CSSProperties, type RefCallback, type SyntheticEvent, useState } from "react";
import type { MenuGroups } from "../../primitives/menu.tsx";
import type { MediaFile } from "./media-file.ts";

export interface ShownMediaProps {
  readonly file: MediaFile;
  /** Absent while the file is looked for. */
  readonly address?: string | undefined;
  readonly actions: MenuGroups;
  /** The browser can't show the file. */
  readonly onUnreadable?: () => void;
  readonly ref?: RefCallback<HTMLElement> | undefined;
}

type Size = NonNullable<MediaFile["dimensions"]>;

const UNKNOWN_SIZE: Size = { width: 420, height: 260 };

/** Of files whose source doesn't tell it: learnt when they were first shown. */
const learntSizes = new Map<string, Size>();

/** The room that a picture or video takes, before it is there, too. The text around says how high it may be. */
export function useFrame({ dimensions, key: knownAs }: MediaFile, address = "") {
  const key = knownAs ?? address;
  const [learnt, setLearnt] = useState<Size>();
  const { width, height } = dimensions ?? learnt ?? learntSizes.get(key) ?? UNKNOWN_SIZE;
  const frame: CSSProperties = {
    width: `min(${width}px, var(--media-height) * ${width / height})`,
    aspectRatio: `${width} / ${height}`,
  };
  const learn = ({ currentTarget: shown }: SyntheticEvent<HTMLImageElement | HTMLVideoElement>) => {
    const size =
      shown instanceof HTMLVideoElement
        ? { width: shown.videoWidth, height: shown.videoHeight }
        : { width: shown.naturalWidth, height: shown.naturalHeight };
    if (dimensions || !size.width || !size.height) return;
    learntSizes.set(key, size);
    setLearnt(size);
  };
  return { frame, learn };
}
