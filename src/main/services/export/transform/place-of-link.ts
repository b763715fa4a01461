import { posix } from "node:path";

const FOLDER_OF_NAMED_FILES = "resources";

/** Where in the exported folder a file has to lie so that the link finds it as it is. */
export function placeOfLink(
  { link, isByName }: { readonly link: string; readonly isByName?: boolean | undefined },
  notePath: string,
): string {
  // What follows the sign is a place within the file: `[[Books.base#Author]]`.
  const path = isByName ? link.replace(/#.*$/s, "") : toPath(link);
  if (isByName && !path.includes("/")) return `${FOLDER_OF_NAMED_FILES}/${path}`;
  const isFromTop = path.startsWith("/") || (isByName && !path.startsWith("."));
  return isFromTop ? posix.join("/", path).slice(1) : posix.join(posix.dirname(notePath), path);
}

/** Without the place within the file: "../photos/sea%20view.png#top". Some programs write "..\\photos". */
export function toPath(link: string): string {
  const path = link.replace(/#.*$/s, "").replaceAll("\\", "/");
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
