import { frameOf, type ShownMediaProps } from "./media-frame.ts";

export const Video = ({ file, address, onUnreadable }: ShownMediaProps) => (
  // biome-ignore lint/a11y/useMediaCaption: people's own videos come without captions
  <video
    src={address}
    controls
    preload="metadata"
    aria-label={file.name}
    onError={onUnreadable}
    className="max-w-full rounded-lg bg-surface-2"
    style={frameOf(file)}
  />
);

export const Sound = ({ file, address, onUnreadable }: ShownMediaProps) => (
  <figure className="flex max-w-md flex-col gap-1.5">
    {/* biome-ignore lint/a11y/useMediaCaption: people's own recordings come without captions */}
    <audio
      src={address}
      controls
      preload="metadata"
      aria-label={file.name}
      onError={onUnreadable}
      className="h-10 w-full"
    />
    <figcaption className="truncate text-sm text-text-tertiary">{file.name}</figcaption>
  </figure>
);
