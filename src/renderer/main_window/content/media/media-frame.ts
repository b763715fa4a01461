import type { CSSProperties } from "react";
import type { MenuGroups } from "../../primitives/menu.tsx";
import type { MediaFile } from "./media-file.ts";

export interface ShownMediaProps {
  readonly file: MediaFile;
  /** Absent while the file is looked for. */
  readonly address?: string | undefined;
  readonly actions: MenuGroups;
  /** The browser can't show the file. */
  readonly onUnreadable?: () => void;
}

const MOST_HEIGHT_PX = 420;
const UNKNOWN_SIZE = { width: 420, height: 260 };

/** The room that a picture takes, before it is there, too. */
export function frameOf({ dimensions = UNKNOWN_SIZE }: MediaFile): CSSProperties {
  const { width, height } = dimensions;
  return {
    width: Math.round(width * Math.min(1, MOST_HEIGHT_PX / height)),
    aspectRatio: `${width} / ${height}`,
  };
}
