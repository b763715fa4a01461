type Addresses = Record<string, string>;

/** Character maps, fonts and decoders that some documents need. The build puts them beside the page. */
const files: Addresses = {
  ...import.meta.glob<string>("../../../../node_modules/pdfjs-dist/cmaps/*.bcmap", {
    query: "?url&no-inline",
    import: "default",
    eager: true,
  }),
  ...import.meta.glob<string>("../../../../node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}", {
    query: "?url&no-inline",
    import: "default",
    eager: true,
  }),
  ...import.meta.glob<string>("../../../../node_modules/pdfjs-dist/wasm/{jbig2,openjpeg,qcms_bg}.wasm", {
    query: "?url&no-inline",
    import: "default",
    eager: true,
  }),
};
const addressByName = new Map(
  Object.entries(files).map(([path, address]) => [path.slice(path.lastIndexOf("/") + 1), address]),
);

/** The signs of notes and attachments on a page. */
const icons = Object.values(
  import.meta.glob<string>("../../../../node_modules/pdfjs-dist/web/images/annotation-*.svg", {
    query: "?url&no-inline",
    import: "default",
    eager: true,
  }),
);

/** Brings the renderer the files that it asks for by name. */
export class PdfData {
  async fetch({ filename }: { readonly filename: string }): Promise<Uint8Array> {
    const address = addressByName.get(filename);
    const response = address ? await fetch(address) : undefined;
    if (!response?.ok) throw new Error(`There is no "${filename}"`);
    return new Uint8Array(await response.arrayBuffer());
  }
}

/** The build gives the icons new names, which the renderer can't know. */
export function repairIcons(page: HTMLElement): void {
  for (const image of page.querySelectorAll<HTMLImageElement>(".annotationLayer img")) {
    const name = /annotation-\w+/.exec(image.src)?.[0];
    const address = icons.find((icon) => name && icon.includes(`${name}-`));
    if (address) image.src = address;
  }
}
