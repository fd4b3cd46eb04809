/* URLs that the playground's pages and its server both know. */

/** A site that does not belong to Palvix. */
export const FOREIGN_HOST = "elsewhere.example";
export const FOREIGN_ORIGIN = `https://${FOREIGN_HOST}`;
/** The site that the sample messages and documents link to. */
export const ARTICLE_HOST = "www.example.org";

export const POPUP_PATH = "/playground/popup";
export const OAUTH_POPUP_PATH = "/playground/oauth/authorize";
export const REDIRECT_PATH = "/playground/redirect";
export const EXPORT_PATH = "/playground/export";
export const FILE_PATH = "/api/v1/file/";

export const BEGIN_INTEGRATION_PATH = "/playground/integration/begin";
export const REDEEM_INTEGRATION_PATH = "/playground/integration/redeem";

export const PORTRAIT_PATH = "/assets/people/ada-quill.png";
/** Outside /playground/, so that the worker controls the whole workspace. */
export const WORKER_PATH = "/playground-worker.js";
