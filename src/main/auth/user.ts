import type { ServiceUser } from '#shared/album-service-wire';
import type { AuthUser } from '#shared/auth-types';

/** The service's record holds more, such as the legal name and the cloud drive's tokens. It stays here. */
export function mapUser(record: ServiceUser): AuthUser {
  const { ID: id, nickname, phone, regionId, provinceId, authorityId, isVerified } = record;
  return { id, nickname, phone, regionId, provinceId, authorityId, isVerified };
}
