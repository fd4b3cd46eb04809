/** Sent by a workspace's bridge script when the page sets out by itself: with the address, if it can be loaded again. */
export const PAGE_LEAVING_CHANNEL = "workspace/page-leaving";
