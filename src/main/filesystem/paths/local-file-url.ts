const WINDOWS_PATH = /^(?:[a-z]:|\\\\)/i;

/** The address under which a window loads a file of this machine: `kestrune://local//home/me/a.png`. */
export function buildLocalFileUrl(scheme: string, physicalPath: string): string {
  const path = WINDOWS_PATH.test(physicalPath) ? physicalPath.replaceAll("\\", "/") : physicalPath;
  return `${scheme}://local/${encodeURI(path).replace(/[?#]/g, encodeURIComponent)}`;
}

/** The way back: the physical path that an address names, without the address's query and fragment. */
export function parseLocalFileUrl(address: string): string {
  return decodeURIComponent(address.replace(/^[a-z0-9-]+:\/\/local\//i, "").replace(/[?#].*$/s, ""));
}

/** Throws for a scheme that can't be one of a window address. */
export function checkUrlScheme(scheme: string): void {
  const length = scheme?.length ?? 0;
  if (length < 1 || length > 50) {
    throw new Error(`Invalid protocol length: ${length}. Must be 1-50 characters.`);
  }
  if (!/^[a-z0-9-]+$/i.test(scheme)) {
    throw new Error(`Invalid protocol format: '${scheme}'. Must be alphanumeric with hyphens only.`);
  }
}
