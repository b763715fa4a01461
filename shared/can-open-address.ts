/** Others could start programs or read files with what an agent or an imported record says. */
const PROTOCOLS = ["http:", "https:", "mailto:"];
/** Notes refer by it to documents of the program that keeps them. */
const DOCUMENT_PROTOCOL = "x-devonthink-item:";

const protocolOf = (url: string): string => URL.parse(url)?.protocol ?? "";

/** Whether the browser or the mail program may get it, whoever asks for that. */
export const canAgentOpen = (url: string): boolean => PROTOCOLS.includes(protocolOf(url));

/** Whether it may be opened when a person clicks on it. */
export const canOpenAddress = (url: string): boolean =>
  canAgentOpen(url) || protocolOf(url) === DOCUMENT_PROTOCOL;
