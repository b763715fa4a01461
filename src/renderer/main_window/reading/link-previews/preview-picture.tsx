import { useState } from "react";
import { toPageAddress } from "../../../../../shared/page-address.ts";

interface PreviewPictureProps {
  readonly uri: string | undefined;
  readonly alt: string;
  readonly className: string;
}

/** Nothing for a file that is no picture, whatever the site has called it. */
export function PreviewPicture({ uri, ...picture }: PreviewPictureProps) {
  const [unreadable, setUnreadable] = useState<string>();
  if (!uri || uri === unreadable) return null;
  // biome-ignore lint/a11y/useAltText: it is among the others
  return <img {...picture} src={toPageAddress(uri)} decoding="async" onError={() => setUnreadable(uri)} />;
}
