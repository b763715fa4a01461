/** Others could start programs or read files with what an agent or an imported record says. */
const PROTOCOLS = ["http:", "https:", "mailto:"];

/** Whether the browser or the mail program may get it. */
export const canOpenAddress = (url: string): boolean => PROTOCOLS.includes(URL.parse(url)?.protocol ?? "");
