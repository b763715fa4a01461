import { useState } from "react";
import { Lightbox } from "./lightbox.tsx";
import { frameOf, type ShownMediaProps } from "./media-frame.ts";

/** Opens large when it is clicked. */
export function Picture({ file, address, actions, onUnreadable }: ShownMediaProps) {
  const [isLarge, setLarge] = useState(false);
  return (
    <>
      <button
        type="button"
        aria-label={`Show ${file.name} large`}
        disabled={!address}
        onClick={() => setLarge(true)}
        className="content-picture"
        style={frameOf(file)}
      >
        {address && <img src={address} alt={file.name} decoding="async" onError={onUnreadable} />}
      </button>
      {isLarge && address && (
        <Lightbox name={file.name} actions={actions} onClose={() => setLarge(false)}>
          <img src={address} alt={file.name} />
        </Lightbox>
      )}
    </>
  );
}
