/*
 * Shows a small preview of a file: the picture itself when it can be loaded, otherwise an icon by
 * its MIME type. For a picture, an address is first asked for over the bridge and then given to
 * the image element. Until it arrives, and when anything fails, the icon stands in.
 */
import { useQuery } from "@tanstack/react-query";
import { File, FileText, Music, Video } from "lucide-react";
import { useState } from "react";
import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import type { UiResource } from "../../../../shared/data-grid/ui-resource.ts";
import { toPageAddress } from "../../../../shared/page-address.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

/** A picture itself, and an icon for any other file. */
export function FilePreview({ file }: { file: UiResource }) {
  const { id: vaultId } = useVault();
  // Set when the image element can't show what it got. It makes isPicture false, which brings back
  // the icon and switches the query off.
  const [isBroken, setBroken] = useState(false);
  const isPicture = file.mimeType.startsWith("image/") && !isBroken;
  // Files other than pictures never ask. An address once received counts as fresh for good, so
  // showing the file again doesn't ask anew while it is cached.
  const { data: address } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "file-address", file.datastoreGuid, file.rootPath, file.path],
    enabled: isPicture,
    staleTime: Number.POSITIVE_INFINITY,
    queryFn: async () => {
      const { data } = await ask(FilesystemIpcChannel.GET_WINDOW_URL, {
        virtualPath: `vault://${vaultId}/datastores/${file.datastoreGuid}/${file.rootPath}${file.path}`,
        contextType: "user",
      });
      return toPageAddress(data.windowUrl);
    },
  });
  const Icon = iconOf(file.mimeType);
  return (
    <span className="flex aspect-4/3 items-center justify-center overflow-hidden rounded-lg border border-border-subtle bg-surface-1 group-hover:border-border-strong">
      {isPicture && address ? (
        <img
          src={address}
          alt=""
          loading="lazy"
          decoding="async"
          onError={() => setBroken(true)}
          className="size-full object-cover"
        />
      ) : (
        <Icon aria-hidden className="size-6 text-text-tertiary" />
      )}
    </span>
  );
}

function iconOf(mimeType: string) {
  // Takes the part before the slash: "audio/mpeg" gives "audio".
  const [type] = mimeType.split("/", 1);
  if (type === "audio") return Music;
  if (type === "video") return Video;
  // A PDF gets the icon of a text although its type begins with "application". Pictures that are
  // loading or broken end at the plain file icon.
  return type === "text" || mimeType === "application/pdf" ? FileText : File;
}
