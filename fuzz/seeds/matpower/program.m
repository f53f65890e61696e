mpc.baseMVA = 10 * 10;
mpc.bus = [
 1 3 1500 300 0 0 1 1 0 400/sqrt(3) 1 1.1 0.9
 2 1 2000 0 0 0 1 1 0 230 1 1.1 0.9 ];
mpc.branch = [1 2 529 1058 0 0 0 0 0 0 1 -2*180 360];
[F_BUS, T_BUS, BR_R, BR_X] = idx_brch;
Vbase = mpc.bus(1, BASE_KV) * 1e3;
Sbase = mpc.baseMVA * 1e6;
mpc.branch(:, [BR_R BR_X]) = mpc.branch(:, [BR_R BR_X]) / (Vbase^2 / Sbase);
pf = 0.8;
mpc.bus(1:2, PD) = mpc.bus(:, 3) / 1e3;
mpc.bus(:, QD) = mpc.bus(:, PD) .* tan(acos(pf));
if pf > 1, mpc.baseMVA = 1; elseif ~pf mpc.bus(1, PD) = 0; else, mpc.bus(1, PD) = 2; end
