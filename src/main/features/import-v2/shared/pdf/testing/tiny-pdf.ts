/**
 * Writes small PDF documents by hand, from drawing commands that textAt can supply. Objects have
 * fixed numbers: 1 is the catalog, 2 the page tree, 3 the font and 4 the drawing, followed by two
 * for each page. The references between them rely on this order.
 */
const LATIN = "/Subtype /Type1 /BaseFont /Helvetica";

/** Neither the font nor the meaning of its codes is part of the document. */
export const SHIFT_JIS = `/Subtype /Type0 /BaseFont /Gothic /Encoding /90ms-RKSJ-H /DescendantFonts [<<
  /Type /Font /Subtype /CIDFontType0 /BaseFont /Gothic /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) /Supplement 2 >>
  /FontDescriptor << /Type /FontDescriptor /FontName /Gothic /Flags 4 /FontBBox [0 0 1000 1000]
    /ItalicAngle 0 /Ascent 800 /Descent 200 /CapHeight 800 /StemV 80 >> >>]`;

/** Text in a size of 10 points. */
export function textAt(x: number, y: number, text: string): string {
  // A text that begins with "<" is taken as a finished hexadecimal string, which can carry the
  // codes of SHIFT_JIS. Other text goes between parentheses unescaped, so backslashes keep their
  // PDF meaning.
  return `BT /F1 10 Tf 1 0 0 1 ${x} ${y} Tm ${text.startsWith("<") ? text : `(${text})`} Tj ET\n`;
}

/** A document of pages that draw this, and that can embed a drawing by "/Drawing Do". */
export function tinyPdf(pages: readonly string[], { font = LATIN, drawing = "" } = {}): Buffer {
  const stream = (content: string, entries = "") =>
    `<< ${entries} /Length ${content.length} >>\nstream\n${content}\nendstream`;
  const firstPage = 5;
  // Each page is followed by its content: pages are 5, 7, 9 and their contents 6, 8, 10.
  const pageNumbers = pages.map((_, index) => firstPage + 2 * index);
  const resources = "/Resources << /Font << /F1 3 0 R >> /XObject << /Drawing 4 0 R >> >>";
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Count ${pages.length} /Kids [${pageNumbers.map((number) => `${number} 0 R`).join(" ")}]
      /MediaBox [0 0 600 800] ${resources} >>`,
    `<< /Type /Font ${font} >>`,
    stream(
      drawing,
      "/Type /XObject /Subtype /Form /BBox [0 0 600 800] /Resources << /Font << /F1 3 0 R >> >>",
    ),
    ...pages.flatMap((content, index) => [
      `<< /Type /Page /Parent 2 0 R /Contents ${firstPage + 2 * index + 1} 0 R >>`,
      stream(content),
    ]),
  ];
  let document = "%PDF-1.7\n";
  const places = objects.map((object, index) => {
    // Lengths in characters serve as byte offsets because latin1 writes one byte for each. The
    // first object thus begins at 9, right behind the header.
    const place = document.length;
    document += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  // Entry 0 is the head of the free list that the format demands, so the count is one more than
  // the objects. Each entry takes exactly 20 bytes, its blank and line break included.
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join("")}`;
  const trailer = `trailer << /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${document.length}\n%%EOF`;
  return Buffer.from(document + table + trailer, "latin1");
}
