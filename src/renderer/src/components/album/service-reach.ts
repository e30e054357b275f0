import { PRODUCT_SETTINGS } from '#shared/product-settings';

/** The album service that the application carries answers on this computer alone. */
export const IS_SERVICE_HERE = PRODUCT_SETTINGS.productionApi === null;

/** Of buttons that copy a link or code for others: what they can't use is not to be pressed first. */
export const COPY_KIND = IS_SERVICE_HERE ? 'quiet' : 'plain';
