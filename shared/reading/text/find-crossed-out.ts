const CROSSED_OUT = /(?<!~)~~(?=[^\s~]).*?~~/gs;

/** Tells where a written text may not be cut without a sign: what no longer holds must not read as if it did. */
export function findCrossedOut(text: string): (index: number) => boolean {
  const places = Array.from(text.matchAll(CROSSED_OUT), ({ 0: found, index }) => [
    index,
    index + found.length,
  ]);
  return (index) => places.some(([start, end]) => start! < index && index < end!);
}
