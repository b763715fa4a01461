import type { Piece } from "../../../../shared/search/cut-excerpt.ts";

/** A text whose matches are marked. */
export const MarkedText = ({ pieces }: { pieces: readonly Piece[] }) =>
  pieces.map(({ text, isMatch }, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no other name than their place
    isMatch ? <mark key={index}>{text}</mark> : <span key={index}>{text}</span>,
  );
