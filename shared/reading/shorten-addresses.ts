// In JSON, a backslash stands for what comes after the address.
const ADDRESS = /\b(https?:\/\/[^\s/?#<>"')\]\\]+)[^\s<>"')\]\\]*/gi;
/** Leaving out less would give a text hardly more room. */
const LONGEST_ADDRESS = 300;

/** Of long addresses, as newsletters have them, only the site stays: for texts that must be cut, before any words go. */
export const shortenAddresses = (text: string): string =>
  text.includes("://")
    ? text.replace(ADDRESS, (address, site: string) =>
        address.length > LONGEST_ADDRESS ? `${site}/…` : address,
      )
    : text;
