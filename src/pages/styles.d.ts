/** Style sheets are imported only so that the bundler emits them next to the page. */
declare module "*.css";
