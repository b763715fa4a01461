/*
 * Shows an image inside a button whose room is reserved before the image arrives, and opens the
 * same address in a lightbox on a click. Without an address the button is disabled and the
 * lightbox stays shut.
 */
import { useState } from "react";
import { RightClickMenu } from "../../primitives/menu.tsx";
import { Lightbox } from "./lightbox.tsx";
import { type ShownMediaProps, useFrame } from "./media-frame.ts";

/** Opens large when it is clicked. */
export function Picture({ file, address, actions, onUnreadable, ref }: ShownMediaProps) {
  const [isLarge, setLarge] = useState(false);
  // For 960 by 640 the width is the smaller of 960px and 1.5 times `--media-height`. `learn`
  // matters when the file doesn't state its dimensions.
  const { frame, learn } = useFrame(file, address);
  return (
    <>
      <RightClickMenu groups={actions} disabled={actions.length === 0}>
        <button
          ref={ref}
          type="button"
          aria-label={`Show ${file.name} large`}
          disabled={!address}
          onClick={() => setLarge(true)}
          className="content-picture"
          style={frame}
        >
          {address && (
            <img src={address} alt={file.name} decoding="async" onLoad={learn} onError={onUnreadable} />
          )}
        </button>
      </RightClickMenu>
      {isLarge && address && (
        <Lightbox name={file.name} actions={actions} onClose={() => setLarge(false)}>
          <img src={address} alt={file.name} />
        </Lightbox>
      )}
    </>
  );
}
