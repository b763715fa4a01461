import { gfm } from "micromark-extension-gfm";

/** Single tildes mean "about" and the folder of a user. */
export const GFM_SYNTAX_OPTIONS = { singleTilde: false };

const BARE_ADDRESS = /^(?:www|protocol|email)Autolink$/;

/**
 * GFM without its search for addresses in running text: it cuts the text at each letter that an address can begin
 * with, so that a log of a megabyte takes half a minute. The finished tree is searched for them as well.
 */
export function gfmSyntax(): ReturnType<typeof gfm> {
  const syntax = gfm(GFM_SYNTAX_OPTIONS);
  const text = Object.entries(syntax.text ?? {}).map(([code, constructs]) => {
    const others = [constructs ?? []].flat().filter(({ name = "" }) => !BARE_ADDRESS.test(name));
    return [code, others] as const;
  });
  return { ...syntax, text: Object.fromEntries(text.filter(([, constructs]) => constructs.length > 0)) };
}
