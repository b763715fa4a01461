/*
 * Offers `formatAnswer` as it is for a worker thread to run.
 */
import { formatAnswer } from "../main/services/terminal/format/format-answer.ts";

export default formatAnswer;
