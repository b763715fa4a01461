import { ImageOff } from "lucide-react";
import { AddressLink } from "../links/address-link.tsx";
import type { MediaFile } from "./media-file.ts";

/** Stands for what would have to be loaded from the internet. The browser shows it, if the user wants to. */
export const RemoteMedia = ({ file, url }: { file: MediaFile; url: string }) => (
  <AddressLink url={url} className="content-remote">
    <ImageOff aria-hidden className="size-3.5 shrink-0" />
    <span className="truncate">{file.name}</span>
    <span className="truncate text-text-tertiary">{URL.parse(url)?.host}</span>
  </AddressLink>
);
