import type { AuthResult, AuthSession, AuthUser, LoginRequest, PanBinding, SentCode } from '../auth-types';
import type { ClientConfig } from '../client-config';
import { request } from './entry';

const token = (token: string): [string] => [token];
const tokenAndPhone = (token: string, phone: string): [{ token: string; phone: string }] => [
  { token, phone },
];

export const auth = {
  getClientConfig: request<{ config: ClientConfig }>()(() => []),
  sendCode: request<AuthResult<SentCode>>()((phone: string) => [phone]),
  login: request<AuthResult<AuthSession>>()((credentials: LoginRequest) => [credentials]),
  getUserInfo: request<AuthResult<AuthUser>>()(token),
  getPanBindStatus: request<AuthResult<PanBinding>>()(token),
  getPanAuthUrl: request<AuthResult<{ authUrl: string }>>()(tokenAndPhone),
  /** Answers when the user is done with the drive's authorisation page. */
  authorizePan: request<AuthResult<PanBinding>>()(tokenAndPhone),
  unbindPan: request<AuthResult>()(token),
  logout: request<AuthResult>()(token),
  cancelAccount: request<AuthResult>()(token),
  openExternal: request<void>()((url: string) => [url]),
  getPlatform: request<string>()(() => []),
};
