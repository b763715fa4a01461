import { useState } from "react";

const typedTexts = new Map<string, string>();

/** What somebody types into an answer. It is there again when they come back from looking something up. */
export function useTyped(key: string): readonly [string | undefined, (text: string | undefined) => void] {
  const [typed, setTyped] = useState(typedTexts.get(key));
  const type = (text: string | undefined) => {
    if (text === undefined) typedTexts.delete(key);
    else typedTexts.set(key, text);
    setTyped(text);
  };
  return [typed, type];
}
