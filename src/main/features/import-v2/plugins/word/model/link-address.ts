/** Where the instruction of a field leads, if it is that of a link. */
export function addressIn(instruction = ""): string {
  if (!/^\s*HYPERLINK\b/i.test(instruction)) return "";
  const [, address] = /^\s*HYPERLINK\s+(?:\\[a-km-z]\s+)*"([^"]*)"/i.exec(instruction) ?? [];
  const [, anchor] = /\\l\s+"([^"]*)"/i.exec(instruction) ?? [];
  return withAnchor(address, anchor);
}

/** Word keeps apart what stands behind the "#" of an address. */
export const withAnchor = (address = "", anchor = ""): string =>
  anchor && !address.includes("#") ? `${address}#${anchor}` : address;
