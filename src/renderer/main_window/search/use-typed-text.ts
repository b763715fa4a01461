import { useEffect, useEffectEvent, useState } from "react";
import { changeSearch, type SearchParams } from "./search-route.ts";

/** The browser takes only so many changes of the address. */
const WRITTEN_AFTER_MS = 300;

/** What stands in the field. The address follows when the typing pauses, and the field when the address changes. */
export function useTypedText(params: SearchParams) {
  const { q = "" } = params;
  const [text, setText] = useState(q);
  const [known, setKnown] = useState(q);
  if (q !== known) {
    setKnown(q);
    setText(q);
  }
  const writeAddress = useEffectEvent(() =>
    changeSearch(params, { q: text, ...(text.trim() && { near: undefined }) }),
  );
  useEffect(() => {
    if (text === q) return;
    const timer = setTimeout(() => writeAddress(), WRITTEN_AFTER_MS);
    return () => clearTimeout(timer);
  }, [text, q]);
  return [text, setText] as const;
}
