const BRACKETED = /^(.*)<([^<>]*)>[^<>]*$/s;
/** No mail system takes a longer line, and looking for an address in one could take hours. */
const MAX_LENGTH = 1000;
/** As older programs write it: ann@x.org (Ann Lee). */
const COMMENTED = /^\s*([^\s()]+@[^\s()]+)\s*\((.*)\)\s*$/s;

export interface Sender {
  readonly address: string;
  readonly name?: string | undefined;
}

/** The address and the name in a value like "Ann Lee" <ann@x.org>. A value without brackets is the address. */
export function splitSender(value: string): Sender {
  if (value.length > MAX_LENGTH) return { address: value.trim() };
  const bracketed = BRACKETED.exec(value);
  if (bracketed) return { address: bracketed[2]!.trim(), name: unquote(bracketed[1]!) || undefined };
  const commented = COMMENTED.exec(value);
  if (commented) return { address: commented[1]!, name: unquote(commented[2]!) || undefined };
  return { address: value.trim() };
}

function unquote(name: string): string {
  const trimmed = name.trim();
  const quoted = /^"(.*)"$/s.exec(trimmed);
  return quoted ? quoted[1]!.replace(/\\(.)/g, "$1").trim() : trimmed;
}
