/*
 * Offers the text extraction unchanged as the worker's task, without wrapping it.
 */
import { extractFileText } from "../main/services/agent/attachments/extraction/extract-file-text.ts";

export default extractFileText;
