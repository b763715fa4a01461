/** The one form that all ways to write an address have in common. Nothing when the text is no address. */
export function normalizeEmail(text: string): string | undefined {
  const address = text.normalize("NFC").trim();
  const at = address.lastIndexOf("@");
  if (at <= 0 || at === address.length - 1) return undefined;
  const [mailbox = ""] = address.slice(0, at).split("+", 1);
  return mailbox === "" ? undefined : (mailbox + address.slice(at)).toLowerCase();
}
