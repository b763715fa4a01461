/** The scheme of the application's own links and files. */
export const PRODUCT_SCHEME = "kestrune";
