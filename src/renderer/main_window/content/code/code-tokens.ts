/** A piece of code in one colour. */
export interface CodeToken {
  readonly text: string;
  /** The class names of its colour. */
  readonly scope: string;
}

const SIGNS: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', "#x27": "'" };

/** Takes the highlighter's markup apart: it holds nothing but nested spans and escaped text. */
export function readTokens(markup: string): CodeToken[] {
  const tokens: CodeToken[] = [];
  const scopes = [""];
  for (const [part, scope] of markup.matchAll(/<span class="([^"]*)">|<\/span>|[^<]+/g)) {
    if (scope !== undefined) scopes.push(scope);
    else if (part === "</span>") scopes.pop();
    else {
      const text = part.replace(/&(amp|lt|gt|quot|#x27);/g, (_, name: string) => SIGNS[name]!);
      tokens.push({ text, scope: scopes.at(-1) ?? "" });
    }
  }
  return tokens;
}

export interface MarkedToken extends CodeToken {
  readonly isMatch: boolean;
}

/** Cuts the tokens where matches of a search begin and end. Both hold the same text. */
export function markTokens(
  tokens: readonly CodeToken[],
  pieces: readonly { readonly text: string; readonly isMatch: boolean }[],
): MarkedToken[] {
  const marked: MarkedToken[] = [];
  let index = 0;
  let used = 0;
  for (const { text, isMatch } of pieces) {
    for (let left = text.length; left > 0 && index < tokens.length; ) {
      const token = tokens[index]!;
      const taken = token.text.slice(used, used + left);
      marked.push({ text: taken, scope: token.scope, isMatch });
      left -= taken.length;
      used += taken.length;
      if (used < token.text.length) continue;
      index += 1;
      used = 0;
    }
  }
  return marked;
}
