/*
 * Offers `readPage` as it is, so that pages are parsed off the calling thread.
 */
import { readPage } from "../main/services/link-previews/parsing/read-page.ts";

export default readPage;
