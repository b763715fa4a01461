/*
 * Plays videos and sounds with the browser's own controls, inside a right-click menu that is
 * disabled when there are no actions. A playback error is handed to `onUnreadable`, through which
 * the parent can replace the player.
 */
import { RightClickMenu } from "../../primitives/menu.tsx";
import { type ShownMediaProps, useFrame } from "./media-frame.ts";

export function Video({ file, address, actions, onUnreadable, ref }: ShownMediaProps) {
  // Preloading metadata lets `learn` find the video's size before anyone presses play; until then
  // an unknown size takes 420 by 260.
  const { frame, learn } = useFrame(file, address);
  return (
    <RightClickMenu groups={actions} disabled={actions.length === 0}>
      {/* biome-ignore lint/a11y/useMediaCaption: people's own videos come without captions */}
      <video
        ref={ref}
        src={address}
        controls
        preload="metadata"
        aria-label={file.name}
        onLoadedMetadata={learn}
        onError={onUnreadable}
        className="max-w-full rounded-lg bg-surface-2"
        style={frame}
      />
    </RightClickMenu>
  );
}

/**
 * Needs no frame, since a sound has no picture size to reserve; the caption shows the name that
 * the player itself doesn't display.
 */
export const Sound = ({ file, address, actions, onUnreadable, ref }: ShownMediaProps) => (
  <RightClickMenu groups={actions} disabled={actions.length === 0}>
    <figure className="flex w-md max-w-full flex-col gap-1.5">
      {/* biome-ignore lint/a11y/useMediaCaption: people's own recordings come without captions */}
      <audio
        ref={ref}
        src={address}
        controls
        preload="metadata"
        aria-label={file.name}
        onError={onUnreadable}
        className="h-10 w-full"
      />
      <figcaption className="truncate text-sm text-text-tertiary">{file.name}</figcaption>
    </figure>
  </RightClickMenu>
);
