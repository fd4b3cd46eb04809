/** Style sheets are imported for the build, which puts them beside the page. */
declare module "*.css";
