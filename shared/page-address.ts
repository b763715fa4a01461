/** Where the application's pages live: the same origin in every run. */
export const PAGE_ORIGIN = "http://kestrune.localhost";

/**
 * Turns an address of our scheme (`kestrune://local//home/me/a.png`) into the one that a page can load
 * (`http://kestrune.localhost/kestrune/local//home/me/a.png`). Any other address stays as it is.
 */
export function toPageAddress(address: string): string {
  if (!/^kestrune:\/\//i.test(address)) return address;
  return `${PAGE_ORIGIN}/kestrune/${keepThroughParsing(address.slice("kestrune://".length))}`;
}

/** The way back: what `toPageAddress` was given, with the escapes that the browser added. */
export function fromPageAddress(address: string): string {
  const own = /^http:\/\/kestrune\.localhost(?::\d+)?(?:\/~[^/]*)?\/kestrune\//i.exec(address);
  return own ? `kestrune://${address.slice(own[0].length)}` : address;
}

// Parsing a web address drops line breaks and outer blanks and takes a backslash for a slash. Both are legal
// in file names; only in Windows paths does a backslash separate folders.
function keepThroughParsing(path: string): string {
  const slashed = /^local\/[a-z]:\\/i.test(path) ? path.replaceAll("\\", "/") : path;
  return slashed.replace(/[\s\\]/g, encodeURIComponent);
}
