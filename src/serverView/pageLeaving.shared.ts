/** Sent by a workspace's bridge script with the address to which the page is about to be left. */
export const PAGE_LEAVING_CHANNEL = "workspace/page-leaving";
