/** A tag of Roam in a single word. Some signs before it would make it a part of a word or of an address. */
export const ROAM_TAG = /(?<![\p{L}\p{N}_&/#])#([\p{L}\p{N}_./-]*[\p{L}\p{N}_])/gu;
