/** What is wrong with a document, said so that its name, or those of several, can stand before it. */
export interface DocumentTrouble {
  readonly one: string;
  readonly many: string;
  readonly remedy: string;
}

const PROTECTED: DocumentTrouble = {
  one: "is protected by a password",
  many: "are protected by a password",
  remedy: "Take the password off in a program that knows it, then import again.",
};
const SCANNED: DocumentTrouble = {
  one: "is scanned: its pages are pictures, without text",
  many: "are scanned: their pages are pictures, without text",
  remedy: "A program for text recognition (OCR) can add the text. Import again after that.",
};
const DAMAGED: DocumentTrouble = {
  one: "is damaged, or not what its name says",
  many: "are damaged, or not what their names say",
  remedy: "What another program still opens can be saved there anew, and then imported.",
};

/** The words of those who read documents. */
const TROUBLES: readonly (readonly [RegExp, DocumentTrouble])[] = [
  [/password/i, PROTECTED],
  [/no extractable text|no logical document blocks|image-only/, SCANNED],
  [/PDF|pages tree|root reference|xref|DOCX|central directory|zip/i, DAMAGED],
];

export const recogniseDocumentTrouble = (words: string): DocumentTrouble | undefined =>
  TROUBLES.find(([pattern]) => pattern.test(words))?.[1];
