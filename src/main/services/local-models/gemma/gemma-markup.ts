/** Stands around each text in the arguments of a tool call. */
export const STRING_DELIMITER = '<|"|>';

const STARTS_OF_MARKERS =
  /<(?:\|(?=(?:"|[a-z_]+)\|?>)|(?=(?:"|[a-z_]+)\|>|(?:bos|eos|pad|unk|mask|unused\d+|(?:start|end)_of_\w+)>))/g;

/** The same text to a reader. To the model it holds no turn, no tool call and no end of one any more. */
export function breakMarkers(text: string): string {
  return text.replace(STARTS_OF_MARKERS, "$& ");
}

export function quoteText(text: string): string {
  return STRING_DELIMITER + breakMarkers(text) + STRING_DELIMITER;
}
