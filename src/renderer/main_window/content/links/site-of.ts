/** How people call the place of a web page. */
export const siteOf = (url: string): string => URL.parse(url)?.host.replace(/^www\./, "") || url;
