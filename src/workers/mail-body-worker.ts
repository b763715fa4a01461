import { convertHtml } from "../main/features/import-v2/plugins/mail/mbox/blocks/convert-html.ts";

export default convertHtml;
