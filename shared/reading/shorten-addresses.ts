const ADDRESS = /\b(https?:\/\/[^\s/?#<>"')\]]+)[^\s<>"')\]]*/gi;

/** Of an address that has more characters, as newsletters have them, only the site stays. */
export const shortenAddresses = (text: string, longest: number): string =>
  text.length > longest && text.includes("://")
    ? text.replace(ADDRESS, (address, site: string) => (address.length > longest ? `${site}/…` : address))
    : text;
