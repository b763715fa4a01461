const MAIL_ADDRESS = /^[^\s@"]{1,64}@[^\s@]{1,255}$/u;

/** The main part's own check, in words that help. */
export function findMailFault(text: string): string | null {
  return text === "" || MAIL_ADDRESS.test(text)
    ? null
    : "This is not a mail address. One looks like anna@example.org.";
}
